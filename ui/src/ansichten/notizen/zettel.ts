// What is being written in notes, from the first key until the mailbox has it. Neither a killed program nor a dead
// server loses a letter, and all windows know the same.

import { frueheres, geladen, merke } from "../../grund/angefangenes";
import { Namenswechsel } from "../../grund/namenswechsel";
import { speicher } from "../../grund/speicher";
import { textAusHtml } from "../../grund/text";
import { vereine } from "../../grund/vereine";
import { schluessel } from "../ablage/bestand";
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
  gesehen?: Gesehen;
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
  for (const z of da) if (!zettel.lies()[z.schluessel]) stelleHin(z);
});

/** What a note says. */
export type Text = Pick<Zettel, "titel" | "html">;

/** What has become of a text, whatever it says by now. */
type Stand = Partial<Omit<Zettel, "schluessel" | "titel" | "html" | "seit" | "gesehen">>;

/** The changes that a text has in it: by the window that made them, the number of the last one. */
type Gesehen = Readonly<Record<string, number>>;

/** Who says something, and what it is for that window. */
interface Absender {
  von: string;
  nr: number;
}

/** A note that the program has stored under `id`, as every window must show it from now on. */
export interface Gesichert {
  schluessel: string;
  konto: string;
  /** The id before; null for a new note. */
  alt: string | null;
  id: string;
  titel: string;
  html: string;
  /** The same as it stood in the editor. */
  aus: Text;
}

type Botschaft =
  /** A text that has come from `davor`; null for one that was thrown away. */
  | ({ art: "zettel"; schluessel: string; zettel: Zettel | null; davor: Text } & Absender)
  | { art: "stand"; schluessel: string; stand: Stand }
  | ({ art: "gesichert"; was: Gesichert } & Absender)
  | { art: "kennung"; konto: string; alt: string; neu: string }
  | { art: "weg"; konto: string; id: string };

const kanal = new BroadcastChannel("qd.notizen");
const hoerer = new Set<(b: Botschaft) => void>();
const platz = (name: string) => `formular/${VOR}${name}`;

const seite = crypto.randomUUID();
let nummer = 0;
const hier = (): Absender => ({ von: seite, nr: ++nummer });

const gesehenes = new Map<string, Gesehen>();
const kenntAlles = (hat: Gesehen = {}, soll: Gesehen = {}) =>
  Object.entries(soll).every(([von, nr]) => (hat[von] ?? 0) >= nr);

/** So long another window may go on writing before it hears that a text is stored, in milliseconds. */
const UNTERWEGS = 5000;
const ebenGesichert = new Map<string, Zettel>();

const gleich = (a: Text, b: Text) => a.titel === b.titel && a.html === b.html;

function stelleHin(z: Zettel): void {
  if (z.gesehen) gesehenes.set(z.schluessel, z.gesehen);
  zettel.setze((alle) => ({ ...alle, [z.schluessel]: z }));
}

function nimmWeg(name: string): void {
  zettel.setze(({ [name]: _, ...rest }) => rest);
}

function behalte(z: Zettel): void {
  stelleHin(z);
  void merke(platz(z.schluessel), z);
}

/** Where a text stands that has another key since. Another window may not have heard of it yet. */
const umzuege = new Namenswechsel();
const heute = (name: string) => umzuege.heute(name);

function ziehUm(name: string, neu: string): void {
  if (name === neu) return;
  umzuege.merke(name, neu);
  gesehenes.set(neu, { ...gesehenes.get(name) });
  const da = zettel.lies()[name];
  if (!da) return;
  nimmWeg(name);
  void merke(platz(name), null);
  behalte({ ...da, schluessel: neu });
}

/** Another window has written in a note, perhaps in the same moment as this one. */
function nimmText(neu: Zettel, davor: Text, { von, nr }: Absender): void {
  const da = zettel.lies()[neu.schluessel] ?? ebenGesichert.get(neu.schluessel);
  if (!da) return stelleHin(neu);
  // This window has heard itself what became of the text.
  if (kenntAlles(neu.gesehen, da.gesehen))
    return stelleHin({ ...da, titel: neu.titel, html: neu.html, seit: neu.seit, gesehen: neu.gesehen });
  if ((da.gesehen?.[von] ?? 0) >= nr) return;
  const beide = (teil: keyof Text) =>
    von < seite ? vereine(davor[teil], neu[teil], da[teil]) : vereine(davor[teil], da[teil], neu[teil]);
  const gesehen = { ...da.gesehen, [von]: nr };
  behalte({ ...da, titel: beide("titel"), html: beide("html"), seit: Date.now(), gesehen });
}

/** From now on the note goes by its id, in every window. What was written since stays to be stored. */
function nimmGesichertes(was: Gesichert, { von, nr }: Absender): void {
  const name = schluessel(was);
  ziehUm(heute(was.schluessel), name);
  const gesehen = { ...gesehenes.get(name), [von]: nr };
  gesehenes.set(name, gesehen);
  const da = zettel.lies()[name];
  if (!da) return;
  const { konto, id, aus } = was;
  const z: Zettel = { ...da, konto, id, ordner: "", basis: abdruck(was), gesehen };
  delete z.unterwegs;
  delete z.fehler;
  if (!gleich(da, aus)) return behalte(z);
  nimmWeg(name);
  void merke(platz(name), null);
  ebenGesichert.set(name, z);
  setTimeout(() => ebenGesichert.get(name) === z && ebenGesichert.delete(name), UNTERWEGS);
}

function nimm(b: Botschaft): void {
  if (b.art === "gesichert") nimmGesichertes(b.was, b);
  else if (b.art === "kennung") {
    const z = zettelZu(b.konto, b.alt);
    if (z) stelleHin({ ...z, id: b.neu });
    ziehUm(schluessel({ konto: b.konto, id: b.alt }), schluessel({ konto: b.konto, id: b.neu }));
  }
  for (const h of [...hoerer]) h(b);
}

/** Tells all windows, this one included. */
export function sage(b: Botschaft): void {
  nimm(b);
  kanal.postMessage(b);
}

let reiche = () => {};
/** What was typed here a moment ago has to be in its `Zettel` before another window's words come to it. */
export function vorFremdem(tu: () => void): void {
  reiche = tu;
}

kanal.onmessage = ({ data: b }: MessageEvent<Botschaft>) => {
  reiche();
  const name = "schluessel" in b ? heute(b.schluessel) : "";
  const da = zettel.lies()[name];
  if (b.art === "zettel" && b.zettel) nimmText({ ...b.zettel, schluessel: name }, b.davor, b);
  else if (da && b.art === "stand") {
    const z = { ...da, ...b.stand };
    // The other window has kept the text as it knows it.
    if (da.gesehen?.[seite]) behalte(z);
    else stelleHin(z);
  } else if (da && b.art === "zettel") {
    if (gleich(da, b.davor)) nimmWeg(name);
    else behalte(da);
  }
  nimm(b);
};

export function hoere(tu: (b: Botschaft) => void): () => void {
  hoerer.add(tu);
  return () => hoerer.delete(tu);
}

/** `davor` is what was changed into it. */
export function setzeZettel(neu: Zettel, davor?: Text): void {
  const name = heute(neu.schluessel);
  const { titel, html } = davor ?? zettel.lies()[name] ?? { titel: "", html: "" };
  const absender = hier();
  const z = { ...neu, schluessel: name, gesehen: { ...gesehenes.get(name), [seite]: absender.nr } };
  behalte(z);
  sage({ art: "zettel", schluessel: name, zettel: z, davor: { titel, html }, ...absender });
}

/** Leaves the text as it is in each window: another one may have a newer. */
export function aendereZettel(bisher: string, stand: Stand): void {
  const name = heute(bisher);
  const da = zettel.lies()[name];
  if (!da) return;
  behalte({ ...da, ...stand });
  sage({ art: "stand", schluessel: name, stand });
}

export function sageGesichert(was: Gesichert): void {
  sage({ art: "gesichert", was, ...hier() });
}

export function vergissZettel(name: string): void {
  void merke(platz(name), null);
  const da = zettel.lies()[name];
  if (!da) return;
  nimmWeg(name);
  const { titel, html } = da;
  sage({ art: "zettel", schluessel: name, zettel: null, davor: { titel, html }, ...hier() });
}

/** What is being written, also when it has another key since. */
export function zettelNamens(name: string): Zettel | undefined {
  return zettel.lies()[heute(name)];
}

/** What is being written in this note. One that the program does not know yet goes by its `schluessel`. */
export function zettelZu(konto: string, id: string | null): Zettel | undefined {
  if (id === null) return undefined;
  return Object.values(zettel.lies()).find((z) => z.konto === konto && (z.id ?? z.schluessel) === id);
}
