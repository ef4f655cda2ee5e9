// What the user has typed and nothing else keeps yet: forms, letters, appointments, tasks. It lies in the program, on its
// disk half a second after the key, where neither a closed window nor a killed program nor a power cut takes it, until it
// is saved, sent or given up.

import { useEffect, useState } from "react";
import type { Klage } from "../../programm";
import { befehle } from "../befehle";
import { imHauptfenster } from "./hauptfenster";
import { liesSeite, vergissSeite } from "./seitenspeicher";
import { speicher, useSpeicher, type Speicher } from "./speicher";

/** So long typed words may wait for company, in milliseconds. Typing on doesn't put it off. */
const BALD = 300;
/** The longer it takes to read them, the more seldom that is done, up to here. */
const SPAETESTENS = 700;

const seite = crypto.randomUUID();
let nummer = 0;
const wartend = new Map<string, () => unknown>();
const dauer = new Map<string, number>();

/** Keeps it at once; null forgets it. */
export async function merke(name: string, wert: unknown): Promise<void> {
  wartend.delete(name);
  const text = wert === null || wert === undefined ? "" : JSON.stringify(wert);
  await befehle.angefangenes_merken({ name, wert: text, seite, nummer: ++nummer }).catch(() => undefined);
}

/** Keeps what was typed a moment ago, so that it is safe before something is done with it. */
export async function merkeTippen(name: string): Promise<void> {
  const lies = wartend.get(name);
  if (!lies) return;
  const beginn = performance.now();
  const gemerkt = merke(name, lies());
  dauer.set(name, performance.now() - beginn);
  await gemerkt;
}

/** The same for every key: `wert` is read a moment later. */
export function merkeBald(name: string, wert: () => unknown): void {
  const neu = !wartend.has(name);
  wartend.set(name, wert);
  if (neu)
    setTimeout(
      () => void merkeTippen(name),
      Math.min(SPAETESTENS, Math.max(BALD, 8 * (dauer.get(name) ?? 0))),
    );
}

// Later, at "pagehide", WebKit sends no more calls.
addEventListener("beforeunload", () => [...wartend.keys()].forEach((name) => void merkeTippen(name)));

export interface Begonnenes<T> {
  stand: T;
  /** Why it could not be saved, when no window was there to hear of it. */
  klage: Klage | null;
}

/** All of one kind, by what follows it in their names. What the user has saved is in the program's hands. */
export async function begonnene<T>(art: string): Promise<Map<string, Begonnenes<T>>> {
  const blaetter = await befehle.angefangenes({ anfang: `${art}/` }).catch(() => []);
  return new Map(
    blaetter
      .filter(({ bestellt }) => !bestellt)
      .map(({ name, wert, klage }) => [name.slice(art.length + 1), { stand: JSON.parse(wert) as T, klage }]),
  );
}

export async function alle<T>(art: string): Promise<Map<string, T>> {
  return new Map([...(await begonnene<T>(art))].map(([name, { stand }]) => [name, stand]));
}

export async function liesEines<T>(name: string): Promise<T | undefined> {
  const blaetter = await befehle.angefangenes({ anfang: name }).catch(() => []);
  const da = blaetter.find((b) => b.name === name);
  return da && (JSON.parse(da.wert) as T);
}

// ---- forms, of which there is one of each kind: whoever looks something up elsewhere goes on where they were

/** What stood in the forms when this window came up. */
export let frueheres: ReadonlyMap<string, unknown> = new Map();
let fertig = () => {};
let istGeladen = false;
/** Then `frueheres` is known. */
export const geladen = new Promise<void>((weiter) => (fertig = weiter));

/** What an earlier run has left in forms that nobody has gone on with, saved or thrown away yet, by their names. */
export const liegengebliebene = speicher<ReadonlyMap<string, unknown>>(new Map());

/** Earlier versions kept the letters of their windows in the storage of the pages. */
async function holeFruehereBriefe(): Promise<void> {
  for (const schluessel of Object.keys(localStorage)) {
    const token = /^qd\.fensterdraft\.(.+)$/.exec(schluessel)?.[1];
    const brief = token && liesSeite<{ html?: string } | null>(`fensterdraft.${token}`, null);
    if (!brief) continue;
    const wert = JSON.stringify({ beruehrt: true, fertig: Boolean(brief.html), ...brief });
    await befehle.angefangenes_merken({ name: `brief/${token}`, wert, seite, nummer: ++nummer });
    vergissSeite(`fensterdraft.${token}`);
  }
}

export async function holeFrueheres(): Promise<void> {
  await holeFruehereBriefe().catch(() => undefined);
  frueheres = await alle("formular");
  liegengebliebene.setze(frueheres);
  istGeladen = true;
  fertig();
}

/** The user has seen it where it stands. */
export function vergissLiegengebliebenes(name: string): void {
  liegengebliebene.setze((alle) =>
    alle.has(name) ? new Map([...alle].filter(([anderer]) => anderer !== name)) : alle,
  );
}

const plaetze = new Map<string, { inhalt: Speicher<unknown>; leer: unknown }>();

/** Throws away what stands in the form. */
export function leere(name: string): void {
  const platz = plaetze.get(name);
  platz?.inhalt.setze(platz.leer);
  void merke(`formular/${name}`, null);
  vergissLiegengebliebenes(name);
}

function platz<T>(name: string, leer: T, hatNeues: (wert: T) => boolean): Speicher<T> {
  const da = plaetze.get(name);
  if (da) return da.inhalt as Speicher<T>;
  const inhalt = speicher((frueheres.get(name) as T | undefined) ?? leer);
  plaetze.set(name, { inhalt: inhalt as Speicher<unknown>, leer });
  const nimm = (dort: T | undefined) => {
    if (dort !== undefined && inhalt.lies() === leer) inhalt.setze(dort);
  };
  if (istGeladen)
    void liesEines<T>(`formular/${name}`).then(nimm); // another window may have gone on with it
  else void geladen.then(() => nimm(frueheres.get(name) as T | undefined));
  let voll = inhalt.lies() !== leer;
  inhalt.horche(() => {
    if (hatNeues(inhalt.lies())) {
      voll = true;
      merkeBald(`formular/${name}`, inhalt.lies);
    } else if (voll) {
      voll = false;
      void merke(`formular/${name}`, null);
      vergissLiegengebliebenes(name);
    }
  });
  return inhalt;
}

/** A form of the main window. Starts as it was left, or as `leer`. `hatNeues`: something would be lost. */
export function formularplatz<T>(name: string, leer: T, hatNeues: (wert: T) => boolean): Speicher<T> {
  return imHauptfenster() ? platz(name, leer, hatNeues) : speicher(leer);
}

let fortgesetztes = "";
/** The user goes on with this form, which takes the focus as soon as it is there. */
export const setzeFort = (name: string): void => void (fortgesetztes = name);

/** The changed fields of a form; the others show what the program knows by then. `name` says which form it is. */
export function useUnfertig<T extends object>(name: string, anfang: T) {
  const inhalt = platz<Partial<T>>(`felder ${name}`, KEINE, (f) => Object.keys(f).length > 0);
  const neu = useSpeicher(inhalt);
  const [fortgesetzt] = useState(() => fortgesetztes === `felder ${name}`);
  useEffect(() => {
    if (fortgesetzt) fortgesetztes = "";
  }, [fortgesetzt]);
  /** Without those fields that say what they said before. */
  const behalte = (jetzt: Partial<T>, davor: Partial<T>): Partial<T> => {
    const felder = Object.entries(jetzt).filter(([feld, wert]) => wert !== davor[feld as keyof T]);
    return felder.length ? (Object.fromEntries(felder) as Partial<T>) : KEINE;
  };
  return {
    wert: { ...anfang, ...neu },
    /** For the `autoFocus` of its first field. */
    fortgesetzt,
    /** Something waits to be saved. */
    offen: Object.keys(neu).length > 0,
    aendere: (geaendert: Partial<T>) => inhalt.setze((alt) => behalte({ ...alt, ...geaendert }, anfang)),
    verwirf: () => inhalt.setze(KEINE),
    /** The fields have been saved as they stand here. What was typed since then still waits. */
    gesichert: () => inhalt.setze((jetzt) => behalte(jetzt, neu)),
  };
}
const KEINE = {};

const geheimnisse = new Map<string, Speicher<string>>();

/** As `useState("")`, for a password or key: it outlives its page, but not the window, and never reaches the disk. */
export function useGeheimnis(name: string) {
  if (!geheimnisse.has(name)) geheimnisse.set(name, speicher(""));
  const inhalt = geheimnisse.get(name)!;
  return [useSpeicher(inhalt), inhalt.setze] as const;
}
