// What is being written in notes, from the first key until the mailbox has it. Neither a killed program nor a dead
// server loses a letter, and all windows know the same.

import { frueheres, geladen, merke } from "../../grund/angefangenes";
import { speicher } from "../../grund/speicher";
import { textAusHtml } from "../../grund/text";
import type { Notiz as NotizOhneKonto } from "../../typen";

export interface Notiz extends NotizOhneKonto {
  konto: string;
}

export interface Zettel {
  schluessel: string;
  konto: string;
  /** Null until the program has stored the note. */
  id: string | null;
  /** Where a new note goes. */
  ordner: string;
  nurLokal: boolean;
  titel: string;
  html: string;
  /** `abdruck` of the stored version that this text grew from. */
  basis: string | null;
  /** When the last key was pressed. */
  seit: number;
  /** `abdruck` of what was sent since `basis`. Without an answer it may have arrived all the same. */
  unterwegs?: string[];
  /** The stored note has changed since `basis`: the user decides. */
  konflikt?: boolean;
  fehler?: string;
}

const VOR = "notiz ";

/**
 * Tells two versions of a note apart by what a reader sees, without the spaces, which each server puts where it
 * likes. Its first line is the title.
 */
export function abdruck({ titel, html, text = "" }: { titel: string; html: string; text?: string }): string {
  const worte = (html ? textAusHtml(html) : text).replace(/\s+/g, "");
  let [a, b] = [0, 0];
  for (let i = 0; i < worte.length; i++) {
    const zeichen = worte.charCodeAt(i) + 1;
    a = Math.imul(a ^ zeichen, 2_654_435_761);
    b = Math.imul(b ^ zeichen, 1_597_334_677);
  }
  return `${titel.trim()}\n${a}.${b}`;
}

/** The versions that were written here since the start. Whoever finds one of them stored has found nothing new. */
export const eigene = new Set<string>();

export function istLeer({ titel, html }: Pick<Zettel, "titel" | "html">): boolean {
  return !titel.trim() && !textAusHtml(html).trim() && !/<img/i.test(html);
}

export const zettel = speicher<Readonly<Record<string, Zettel>>>({});

void geladen.then(() => {
  const da = [...frueheres].flatMap(([name, z]) => (name.startsWith(VOR) ? [z as Zettel] : []));
  zettel.setze((jetzt) => ({ ...Object.fromEntries(da.map((z) => [z.schluessel, z])), ...jetzt }));
});

/** A note that the program has stored under `id`, as every window must show it from now on. */
export interface Gesichert {
  schluessel: string;
  konto: string;
  /** The id before; null for a new note. */
  alt: string | null;
  id: string;
  titel: string;
  html: string;
}

type Botschaft =
  | { art: "zettel"; schluessel: string; zettel: Zettel | null }
  | { art: "gesichert"; was: Gesichert }
  | { art: "kennung"; konto: string; alt: string; neu: string }
  | { art: "weg"; konto: string; id: string };

const kanal = new BroadcastChannel("qd.notizen");
const hoerer = new Set<(b: Botschaft) => void>();

function nimm(b: Botschaft): void {
  if (b.art === "zettel")
    zettel.setze(({ [b.schluessel]: _, ...rest }) =>
      b.zettel ? { ...rest, [b.schluessel]: b.zettel } : rest,
    );
  for (const h of [...hoerer]) h(b);
}

/** Tells all windows, this one included. */
export function sage(b: Botschaft): void {
  nimm(b);
  kanal.postMessage(b);
}

kanal.onmessage = (e: MessageEvent<Botschaft>) => nimm(e.data);

export function hoere(tu: (b: Botschaft) => void): () => void {
  hoerer.add(tu);
  return () => hoerer.delete(tu);
}

const platz = (schluessel: string) => `formular/${VOR}${schluessel}`;

export function setzeZettel(z: Zettel): void {
  sage({ art: "zettel", schluessel: z.schluessel, zettel: z });
  void merke(platz(z.schluessel), z);
}

export function vergissZettel(schluessel: string): void {
  void merke(platz(schluessel), null);
  if (zettel.lies()[schluessel]) sage({ art: "zettel", schluessel, zettel: null });
}

/** What is being written in this note. One that the program does not know yet goes by its `schluessel`. */
export function zettelZu(konto: string, id: string | null): Zettel | undefined {
  if (id === null) return undefined;
  return Object.values(zettel.lies()).find((z) => z.konto === konto && (z.id ?? z.schluessel) === id);
}
