// Long texts in parts that are laid out on their own.

import type { Absatz, Dokumentansicht, Lauf, Tabelle, Tabellenzeile, Warnung } from "../../typenDienste";

/** About how many lines and cells are laid out at a time. */
const JE_STUFE = 150;
const ZEICHEN_JE_STUFE = 30_000;
/** A table up to here stays whole, and its columns are as wide as the window finds best. */
const JE_TABELLE = 10 * JE_STUFE;

/** The parts of a table share the widths of its columns. */
export interface Tabellenteil extends Tabelle {
  breiten?: number[];
}
export type Block = Absatz | Tabellenteil;
type Zeile = Tabelle["zeilen"][number];

const summe = <T>(teile: readonly T[], mass: (teil: T) => number) => teile.reduce((s, t) => s + mass(t), 0);
const laufgewicht = (l: Lauf) => 0.1 + (l.text.length * JE_STUFE) / ZEICHEN_JE_STUFE;
const absatzgewicht = (a: Pick<Absatz, "laeufe">) => 1 + summe(a.laeufe, laufgewicht);
const zeilengewicht = (z: Zeile) => summe(z, (zelle) => 0.3 + summe(zelle.absaetze, absatzgewicht));
const gewicht = (b: Block) => (b.art === "absatz" ? absatzgewicht(b) : summe(b.zeilen, zeilengewicht));

function buendel<T>(teile: readonly T[], mass: (teil: T) => number, hoechstens = JE_STUFE): T[][] {
  const alle: T[][] = [[]];
  let voll = 0;
  for (const teil of teile) {
    if (voll >= hoechstens) {
      alle.push([]);
      voll = 0;
    }
    alle.at(-1)!.push(teil);
    voll += mass(teil);
  }
  return alle;
}

/** Parts of a paragraph that never ends. */
function absatzteile<A extends Pick<Absatz, "laeufe">>(a: A): A[] {
  if (absatzgewicht(a) <= JE_STUFE) return [a];
  const laeufe = a.laeufe.flatMap((l) => {
    const stellen = schnitte(l.text, " ");
    return stellen.map((von, i) => ({ ...l, text: l.text.slice(von, stellen[i + 1]) }));
  });
  return buendel(laeufe, laufgewicht).map((teil) => ({ ...a, laeufe: teil }));
}

/** A row that is longer than a table's part goes on in further rows. */
function zeilenteile(z: Zeile): Zeile[] {
  if (zeilengewicht(z) <= JE_TABELLE) return [z];
  const zellen = z.map((zelle) => buendel(zelle.absaetze.flatMap(absatzteile), absatzgewicht));
  const hoechste = zellen.reduce((h, teile) => Math.max(h, teile.length), 0);
  return Array.from({ length: hoechste }, (_, i) =>
    z.map((zelle, s) => ({ ...zelle, absaetze: zellen[s]![i] ?? [] })),
  );
}

/** In characters. */
const PAPIER = 90;
const ZELLRAND = 3;

/** As a window would share out the paper: by the longest words, and the rest by the longest paragraphs. */
export function spaltenbreiten(zeilen: readonly Zeile[]): number[] {
  const worte: number[] = [];
  const ganze: number[] = [];
  const schritt = Math.ceil(zeilen.length / 500);
  for (let i = 0; i < zeilen.length; i += schritt)
    zeilen[i]!.forEach((zelle, s) => {
      worte[s] ??= ganze[s] ??= ZELLRAND;
      for (const { laeufe } of zelle.absaetze) {
        const text = laeufe.map((l) => l.text.slice(0, PAPIER)).join("");
        const wort = text.split(/\s/).reduce((w, teil) => Math.max(w, teil.length), 0);
        worte[s] = Math.max(worte[s]!, ZELLRAND + wort);
        ganze[s] = Math.max(ganze[s]!, ZELLRAND + text.length);
      }
    });
  const gesamt = (breiten: readonly number[]) => summe(breiten, (b) => b);
  const noetig = gesamt(worte);
  const mehr = gesamt(ganze) - noetig;
  const uebrig = Math.max(0, Math.min(mehr, PAPIER - noetig));
  return worte.map((wort, s) => wort + (mehr && (uebrig * (ganze[s]! - wort)) / mehr));
}

/** Parts of a table with thousands of rows, and of whatever else takes long. */
function zerlegt(b: Block): Block[] {
  if (b.art === "absatz") return absatzteile(b);
  if (gewicht(b) <= JE_TABELLE) return [b];
  const breiten = spaltenbreiten(b.zeilen);
  return buendel(b.zeilen.flatMap(zeilenteile), zeilengewicht).map((zeilen) => ({ ...b, zeilen, breiten }));
}

/** Cut after a line (or what else ends with `trenner`), or within one that never ends. */
export function schnitte(text: string, trenner = "\n"): number[] {
  const stellen = [0];
  while (stellen.at(-1)! + ZEICHEN_JE_STUFE < text.length) {
    const ab = stellen.at(-1)! + ZEICHEN_JE_STUFE;
    const zeile = text.slice(ab, ab + ZEICHEN_JE_STUFE).indexOf(trenner);
    const ende = ab + Math.max(0, zeile);
    // Both halves of a character outside the basic plane stay together.
    stellen.push(ende + (zeile >= 0 || /[\uD800-\uDBFF]/.test(text[ende]!) ? 1 : 0));
  }
  return stellen;
}

/** A part of some pages, and about how many lines it has. */
export interface Stueck {
  bloecke: Block[];
  zeilen: number;
}

/** What the viewer shows: as the program sends it, with texts in such parts. */
export type Ansicht =
  | Exclude<Dokumentansicht, { art: "text" }>
  | { name: string; art: "text"; dokument: { stuecke: Stueck[]; warnungen: Warnung[] } };

export function alsAnsicht(a: Dokumentansicht): Ansicht {
  if (a.art !== "text") return a;
  const stuecke = buendel(a.dokument.bloecke.flatMap(zerlegt), gewicht).map((bloecke) => ({
    bloecke,
    zeilen: summe(bloecke, gewicht),
  }));
  return { ...a, dokument: { stuecke, warnungen: a.dokument.warnungen } };
}

export type Listenteil = Stueck | Tabellenzeile;

/** What makes a document long. */
export function listen(a: Ansicht): Listenteil[][] {
  if (a.art === "text") return [a.dokument.stuecke];
  return a.art === "mappe" ? a.mappe.blaetter.map((b) => b.zeilen) : [];
}

/** Parts of such a list that the window takes over in a moment each, and does something else in between. */
export const portionen = (liste: readonly Listenteil[]) =>
  buendel(liste, (teil) => ("zeilen" in teil ? teil.zeilen : 1 + teil.length / 4), 10 * JE_STUFE);
