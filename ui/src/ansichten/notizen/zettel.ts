// What is being written in notes, from the first key until the mailbox has it. It lies in the program, where neither a
// killed window nor a dead server takes it, and where all windows write in the same sheet.

import { befehle } from "../../befehle";
import { merke } from "../../grund/getipptes";
import { imHauptfenster } from "../../grund/hauptfenster";
import { speicher } from "../../grund/speicher";
import { textAusHtml } from "../../grund/text";
import { vereine } from "../../grund/vereine";
import type { Notiz as NotizOhneKonto } from "../../typen";
import { schluessel } from "../ablage/aenderungen";

export interface Notiz extends NotizOhneKonto {
  konto: string;
}

/** What a note says. */
export interface Text {
  titel: string;
  html: string;
}

export interface Zettel extends Text {
  /** Names the sheet, and tells the program that it is the same note when it is saved again. */
  schluessel: string;
  konto: string;
  /** Null until the program has stored the note. */
  id: string | null;
  /** Where a new note goes. */
  ordner: string;
  nurLokal: boolean;
  /** The stored note that this one grew from, without pictures. */
  vorher: Text | null;
  /** When it was typed in or saved last. */
  seit: number;
  /** The mailbox has all of it. */
  gesichert?: boolean;
  fehler?: string;
}

/** Goes by its sheet until the program knows it. */
export const nameVon = (z: Pick<Zettel, "konto" | "id" | "schluessel">): string =>
  schluessel({ konto: z.konto, id: z.id ?? z.schluessel });

export type Aenderung = (z: Zettel | undefined) => Zettel | undefined;

export function istLeer({ titel, html }: Text): boolean {
  return !titel.trim() && !textAusHtml(html).trim() && !/<img/i.test(html);
}

export const ohneBilder = (html: string) => html.replace(/<img[^>]*>/gi, "");

/** Whether a reader sees the same. Each server puts its own spaces. */
export function sagtDasselbe(a: Text, b: Text): boolean {
  const worte = (html: string) => textAusHtml(html).replace(/\s+/g, "");
  return a.titel.trim() === b.titel.trim() && (a.html === b.html || worte(a.html) === worte(b.html));
}

export const zettel = speicher<Readonly<Record<string, Zettel>>>({});

const VOR = "notiz/";
const NOCHMAL = 1000;
const kanal = new BroadcastChannel("qd.notizen");

/** The sheets as the program has them. */
const dort = new Map<string, { fassung: number; z: Zettel | undefined }>();
/** What was done here and the program doesn't know yet. */
const offene = new Map<string, readonly Aenderung[]>();

let reiche = () => {};
/** What was typed here a moment ago has to be in its sheet before another window's words come to it. */
export function vorFremdem(tu: () => void): void {
  reiche = tu;
}

const mitOffenen = (name: string) =>
  (offene.get(name) ?? []).reduce<Zettel | undefined>((z, tu) => tu(z), dort.get(name)?.z);

function zeige(name: string): void {
  const neu = mitOffenen(name);
  zettel.setze(({ [name]: _, ...rest }) => (neu ? { ...rest, [name]: neu } : rest));
}

function nimm(name: string, fassung: number, wert: string | null): void {
  if ((dort.get(name)?.fassung ?? -1) >= fassung) return;
  reiche();
  dort.set(name, { fassung, z: wert ? (JSON.parse(wert) as Zettel) : undefined });
  zeige(name);
}

/** Tells the program one thing after the other. Where another window was faster, it is done to what that one has written. */
async function bringe(name: string): Promise<void> {
  for (let reihe; (reihe = offene.get(name));) {
    const z = mitOffenen(name);
    const auf = dort.get(name)?.fassung ?? 0;
    const antwort = await befehle
      .angefangenes_merken_auf({ name: VOR + name, wert: z ? JSON.stringify(z) : "", auf })
      .catch(() => new Promise<null>((weiter) => setTimeout(weiter, NOCHMAL, null)));
    if (!antwort) continue;
    if (antwort.wert !== null) {
      nimm(name, antwort.fassung, antwort.wert);
      continue;
    }
    dort.set(name, { fassung: antwort.fassung, z });
    const weitere = offene.get(name)!.slice(reihe.length);
    if (weitere.length) offene.set(name, weitere);
    else offene.delete(name);
    kanal.postMessage(name);
  }
  laufende.delete(name);
}
const laufende = new Map<string, Promise<void>>();

/** Shows it at once, and has it in the program when this is done. Nothing is left when `tu` answers nothing. */
export async function aendere(name: string, tu: Aenderung): Promise<void> {
  offene.set(name, [...(offene.get(name) ?? []), tu]);
  zeige(name);
  if (!laufende.has(name)) laufende.set(name, bringe(name));
  await laufende.get(name);
}

// A page that closes hears no answer any more, and has no time to wait for one.
addEventListener("beforeunload", () => {
  reiche();
  for (const name of offene.keys()) {
    void merke(VOR + name, mitOffenen(name));
    kanal.postMessage(name);
  }
});

/** Writes in the sheet what was typed, whatever others have put there since: it has come from `davor`. */
export const getippt =
  (neu: Text, davor: Text, blatt: Zettel): Aenderung =>
  (z) =>
    z
      ? {
          ...z,
          titel: vereine(davor.titel, neu.titel, z.titel),
          html: vereine(davor.html, neu.html, z.html),
          seit: blatt.seit,
          gesichert: false,
        }
      : { ...blatt, ...neu };

const ohneGesichertes: Aenderung = (z) => (z?.gesichert ? undefined : z);
/** Nobody writes there any more: what the mailbox has is enough. */
export const schliesseAb = (name: string) => aendere(name, ohneGesichertes);

/** Calls `tu` with each sheet that another window has written in, or `frueher` an earlier run. */
export async function horcheFremdes(tu: (name: string, frueher: boolean) => void): Promise<void> {
  kanal.onmessage = async ({ data: name }: MessageEvent<string>) => {
    const da = await befehle.angefangenes_merken_auf({ name: VOR + name, wert: null, auf: 0 });
    nimm(name, da.fassung, da.wert);
    tu(name, false);
  };
  for (const { name, fassung, wert } of await befehle.angefangenes({ anfang: VOR })) {
    const hier = name.slice(VOR.length);
    nimm(hier, fassung, wert);
    tu(hier, imHauptfenster());
  }
}

/** What is being written in this note. */
export function zettelZu(n: { konto: string; id: string }): Zettel | undefined {
  return Object.values(zettel.lies()).find((z) => nameVon(z) === schluessel(n));
}
