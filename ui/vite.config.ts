import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname } from "node:path";
import react from "@vitejs/plugin-react";
import subsetFont from "subset-font";
import { transformWithEsbuild, type Plugin } from "vite";
import { defineConfig } from "vitest/config";

/** The fonts also come in older formats, several megabytes that no window of ours would ever load. */
interface Stilbaum {
  walkDecls(name: string, tu: (d: { value: string }) => void): void;
  walkRules(selektor: RegExp, tu: (regel: { selector: string; remove(): void }) => void): void;
}
const nurWoff2 = {
  postcssPlugin: "nur-woff2",
  Once: (baum: Stilbaum) =>
    baum.walkDecls("src", (d) => {
      d.value = /url\([^)]*\.woff2[^)]*\)\s*format\([^)]*\)/.exec(d.value)?.[0] ?? d.value;
    }),
};

/**
 * There are 3,000 icons, and each page would keep their rules and unpack their fonts. Those that no text in our source
 * names are for plugins alone: `ikonen.css` has their rules, and the whole fonts for these characters only.
 */
const IKONENSCHRIFTEN = { Phosphor: "regular/Phosphor.woff2", "Phosphor-Fill": "fill/Phosphor-Fill.woff2" };
const GANZE = "node_modules/@phosphor-icons/web/src";
const GEKUERZTE = "node_modules/.vite/ikonen";
const weitereIkonen = { regeln: [] as string[], zeichen: new Set<string>() };
const worteIn = (ordner: string): string[] =>
  readdirSync(ordner, { withFileTypes: true }).flatMap((d) => {
    const pfad = `${ordner}/${d.name}`;
    if (d.isDirectory()) return worteIn(pfad);
    return /\.tsx?$/.test(pfad) ? (readFileSync(pfad, "utf8").match(/[a-z][a-z0-9-]*/g) ?? []) : [];
  });
const nurEigeneIkonen = {
  postcssPlugin: "nur-eigene-ikonen",
  async Once(baum: Stilbaum) {
    const worte = new Set(worteIn("src"));
    const eigene = new Set<string>();
    baum.walkRules(/^\.ph(-fill)?\.ph-/, (regel) => {
      const [, name, zeichen] = /\.ph-([a-z0-9-]+):+before[^"]*"\\(\w+)"/.exec(regel.toString()) ?? [];
      if (!name || !zeichen) return;
      if (worte.has(name)) return void eigene.add(zeichen);
      weitereIkonen.regeln.push(regel.toString());
      weitereIkonen.zeichen.add(zeichen);
      regel.remove();
    });
    if (!eigene.size) return;
    for (const zeichen of eigene) weitereIkonen.zeichen.delete(zeichen); // some icons have two names
    const text = String.fromCodePoint(...[...eigene].map((zeichen) => parseInt(zeichen, 16)));
    for (const datei of Object.values(IKONENSCHRIFTEN)) {
      mkdirSync(dirname(`${GEKUERZTE}/${datei}`), { recursive: true });
      writeFileSync(`${GEKUERZTE}/${datei}`, await subsetFont(readFileSync(`${GANZE}/${datei}`), text));
    }
    baum.walkDecls("src", (d) => {
      const datei = Object.values(IKONENSCHRIFTEN).find((name) => d.value.includes(`/${basename(name)}`));
      if (datei) d.value = `url("/${GEKUERZTE}/${datei}") format("woff2")`;
    });
  },
};
const ikonenFuerPlugins: Plugin = {
  name: "ikonen-fuer-plugins",
  apply: "build",
  generateBundle() {
    const { regeln, zeichen } = weitereIkonen;
    if (!regeln.length) this.error("Keine Regeln für Ikonen gefunden.");
    const bereich = [...zeichen].map((z) => `U+${z}`).join();
    const schriften = Object.entries(IKONENSCHRIFTEN).map(([familie, datei]) => {
      const fileName = basename(datei);
      this.emitFile({ type: "asset", fileName, source: readFileSync(`${GANZE}/${datei}`) });
      return `@font-face{font-family:"${familie}";src:url(${fileName})format("woff2");font-display:block;unicode-range:${bereich}}`;
    });
    this.emitFile({ type: "asset", fileName: "ikonen.css", source: [...schriften, ...regeln].join("\n") });
  },
};

/** What the first picture is written with. The page would ask for it only when it has been laid out, and once more then. */
const ERSTE_SCHRIFTEN = /^assets\/(instrument-sans-latin-[456]00-normal|Phosphor(-Fill)?)-[^/]*\.woff2$/;
const schriftenVoraus: Plugin = {
  name: "schriften-voraus",
  apply: "build",
  transformIndexHtml: {
    order: "post",
    handler: (_, { bundle }) =>
      Object.keys(bundle ?? {})
        .filter((datei) => ERSTE_SCHRIFTEN.test(datei))
        .map((datei) => ({
          tag: "link",
          attrs: { rel: "preload", as: "font", type: "font/woff2", crossorigin: true, href: `./${datei}` },
          injectTo: "head",
        })),
  },
};

/** What only some PDF files need: foreign characters, fonts that they leave out, rare kinds of pictures, comments. */
const PDF = "node_modules/pdfjs-dist";
const BEIGABEN = {
  zeichen: "cmaps",
  schriften: "standard_fonts",
  bilder: "wasm",
  farben: "iccs",
  marken: "web/images",
};
const NUR_OBERFLAECHE = /^(?!annotation-).*\.(svg|gif)$/; // buttons of a viewer that isn't used here
const pdfBeigaben: Plugin = {
  name: "pdf-beigaben",
  apply: "build",
  generateBundle() {
    for (const [ordner, quelle] of Object.entries(BEIGABEN))
      for (const name of readdirSync(`${PDF}/${quelle}`).filter((n) => !NUR_OBERFLAECHE.test(n)))
        this.emitFile({
          type: "asset",
          fileName: `pdf/${ordner}/${name}`,
          source: readFileSync(`${PDF}/${quelle}/${name}`),
        });
  },
};

/**
 * Documents come from strangers, and a few kilobytes can ask for gigabytes. The library has no bounds for these
 * places, so its worker gets them here: it says that it is too much, and the page ends it.
 */
const HOECHSTENS: [RegExp, string][] = [
  // bytes of one unpacked stream
  [/ensureBuffer\((\w+)\)\{(?!\})/g, "$1>2**29"],
  // drawing steps of a page
  [/addOp\((\w+),(\w+)\)\{/g, "this.totalLength>5e5"],
  // numbers in a single path
  [/buildPath\((\w+),(\w+),(\w+)\)\{/g, "$3.pathBuffer.length>2e7"],
];
const pdfGrenzen: Plugin = {
  name: "pdf-grenzen",
  apply: "build",
  generateBundle(_, alle) {
    const arbeiter = Object.values(alle).find((d) => d.fileName.includes("pdf.worker"));
    if (arbeiter?.type !== "asset") return this.error("Der Arbeiter für PDF-Dateien fehlt.");
    let text = Buffer.from(arbeiter.source).toString();
    for (const [stelle, zuviel] of HOECHSTENS) {
      if (text.match(stelle)?.length !== 1) this.error(`Im Arbeiter für PDF-Dateien fehlt ${stelle}.`);
      text = text.replace(stelle, `$&if(${zuviel}){postMessage("zuviel");throw Error("zuviel")}`);
    }
    arbeiter.source = text;
  },
};

/** Debian's Node reads no regular expressions with the flag `v`. For older engines they are text until they run. */
const pdfFuerJedesNode: Plugin = {
  name: "pdf-fuer-jedes-node",
  transform: (code, datei) =>
    /\/pdfjs-dist\/.*\.mjs$/.test(datei) ? transformWithEsbuild(code, datei, { target: "es2022" }) : null,
};

/** `npm run probe`: the pages as they are being written, with the whole program behind them. */
const programm: Plugin = {
  name: "programm",
  async config() {
    const lauf = spawn("../build/bin/tamrek-probe", ["--serve", "0"], { stdio: ["pipe", "pipe", "inherit"] });
    const [zeile] = (await once(lauf.stdout, "data")) as [Buffer];
    const { serve: target } = JSON.parse(zeile.toString()) as { serve: string };
    return { server: { proxy: { "/aufruf": { target, changeOrigin: true, headers: { origin: target } } } } };
  },
};

export default defineConfig(({ mode, command }) => ({
  // Relative, because the window serves the files from its own scheme.
  base: "./",
  plugins: [
    react(),
    ikonenFuerPlugins,
    schriftenVoraus,
    pdfFuerJedesNode,
    pdfBeigaben,
    pdfGrenzen,
    ...(mode === "probe" ? [programm] : []),
  ],
  css: { postcss: { plugins: [nurWoff2, ...(command === "build" ? [nurEigeneIkonen] : [])] } },
  server: { hmr: false },
  build: {
    target: "es2022",
    // The window's engine knows some properties only by its own names, such as the one against marking text.
    cssTarget: "safari18",
    // One style sheet for all views: index.html names it, and no view flashes
    // unstyled while its chunk arrives.
    cssCodeSplit: false,
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 900,
    rollupOptions: {
      output: {
        chunkFileNames: ({ name }) => `assets/${name.toLowerCase()}-[hash].js`,
        assetFileNames: ({ names }) =>
          names.includes("style.css") ? "assets/index-[hash][extname]" : "assets/[name]-[hash][extname]",
      },
    },
  },
  // A busy machine takes a minute for what is instant elsewhere.
  test: { environment: "jsdom", include: ["src/**/*.test.{ts,tsx}"], testTimeout: 300_000 },
}));
