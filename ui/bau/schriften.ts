import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname } from "node:path";
import subsetFont from "subset-font";
import type { Plugin } from "vite";

/** The fonts also come in older formats, several megabytes that no window of ours would ever load. */
interface Stilbaum {
  walkDecls(name: string, tu: (d: { value: string }) => void): void;
  walkRules(selektor: RegExp, tu: (regel: { selector: string; remove(): void }) => void): void;
}
export const nurWoff2 = {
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
export const nurEigeneIkonen = {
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
export const ikonenFuerPlugins: Plugin = {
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
export const schriftenVoraus: Plugin = {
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
