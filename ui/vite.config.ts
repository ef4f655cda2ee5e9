import { readdirSync, readFileSync } from "node:fs";
import react from "@vitejs/plugin-react";
import type { Plugin } from "vite";
import { defineConfig } from "vitest/config";
import { probe } from "./probe/probe";

/** The fonts also come in older formats, several megabytes that no window of ours would ever load. */
interface Stilbaum {
  walkDecls(name: string, tu: (d: { value: string }) => void): void;
}
const nurWoff2 = {
  postcssPlugin: "nur-woff2",
  Once: (baum: Stilbaum) =>
    baum.walkDecls("src", (d) => {
      d.value = /url\([^)]*\.woff2[^)]*\)\s*format\([^)]*\)/.exec(d.value)?.[0] ?? d.value;
    }),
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

export default defineConfig(({ mode }) => ({
  // Relative, because the window serves the files from its own scheme.
  base: "./",
  plugins: [react(), pdfBeigaben, pdfGrenzen, ...(mode === "probe" ? [probe()] : [])],
  css: { postcss: { plugins: [nurWoff2] } },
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
  test: { environment: "jsdom", include: ["src/**/*.test.{ts,tsx}"] },
}));
