import { readdirSync, readFileSync } from "node:fs";
import { transformWithEsbuild, type Plugin } from "vite";
import { striche } from "./striche";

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
const beigaben: Plugin = {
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
  // drawing steps of a page, and the dashes of one that draws a line
  [/addOp\((\w+),(\w+)\)\{/g, "this.totalLength>5e5||striche(this,$1,$2)>1e5"],
  // numbers in a single path
  [/buildPath\((\w+),(\w+),(\w+)\)\{/g, "$3.pathBuffer.length>2e7"],
];
const grenzen: Plugin = {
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
    arbeiter.source = `${text}\n${striche}`;
  },
};

/** Debian's Node reads no regular expressions with the flag `v`. For older engines they are text until they run. */
const fuerJedesNode: Plugin = {
  name: "pdf-fuer-jedes-node",
  transform: (code, datei) =>
    /\/pdfjs-dist\/.*\.mjs$/.test(datei) ? transformWithEsbuild(code, datei, { target: "es2022" }) : null,
};

/** The library for PDF files, as it can be shipped. */
export const pdf = [fuerJedesNode, beigaben, grenzen];
