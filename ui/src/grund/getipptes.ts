// What the user has typed and nothing else keeps yet: forms, letters, appointments, tasks. It lies in the program, on its
// disk half a second after the key, where neither a closed window nor a killed program nor a power cut takes it, until it
// is saved, sent or given up.

import type { Klage } from "../../programm";
import { befehle } from "../befehle";
import { beiNeuem, einzeln } from "../neues";
import { imHauptfenster } from "./hauptfenster";
import { speicher, useSpeicher, type Speicher } from "./speicher";

/** So long typed words may wait for company, in milliseconds. Typing on doesn't put it off. */
const BALD = 300;
/** The longer it takes to read them, the more seldom that is done, up to here. */
const SPAETESTENS = 700;

const seite: string = crypto.randomUUID();
let nummer = 0;
const wartend = new Map<string, () => unknown>();
const dauer = new Map<string, number>();

const sende = (name: string, wert: string | null) =>
  befehle.angefangenes_merken({ name, wert, seite, nummer: ++nummer }).catch(() => undefined);

/** Keeps it at once; null forgets it. */
export async function merke(name: string, wert: unknown): Promise<void> {
  wartend.delete(name);
  await sende(name, wert === null || wert === undefined ? "" : JSON.stringify(wert));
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

/** All whose names begin so. What the user has saved is in the program's hands. */
const liesBlaetter = async (anfang: string) =>
  (await befehle.angefangenes({ anfang }).catch(() => [])).filter((b) => !b.bestellt);

async function alle<T>(art: string): Promise<Map<string, T>> {
  const blaetter = await liesBlaetter(`${art}/`);
  return new Map(blaetter.map((b) => [b.name.slice(art.length + 1), JSON.parse(b.wert) as T]));
}

async function lies<T>(name: string): Promise<T | undefined> {
  const da = (await befehle.angefangenes({ anfang: name }).catch(() => [])).find((b) => b.name === name);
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

export async function holeFrueheres(): Promise<void> {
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
    void lies<T>(`formular/${name}`).then(nimm); // another window may have gone on with it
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

/** The changed fields of a form; the others show what the program knows by then. `name` says which form it is. */
export function useUnfertig<T extends object>(name: string, anfang: T) {
  const inhalt = platz<Partial<T>>(`felder ${name}`, KEINE, (f) => Object.keys(f).length > 0);
  const neu = useSpeicher(inhalt);
  /** Without those fields that say what they said before. */
  const behalte = (jetzt: Partial<T>, davor: Partial<T>): Partial<T> => {
    const felder = Object.entries(jetzt).filter(([feld, wert]) => wert !== davor[feld as keyof T]);
    return felder.length ? (Object.fromEntries(felder) as Partial<T>) : KEINE;
  };
  return {
    wert: { ...anfang, ...neu },
    /** Something waits to be saved. */
    offen: Object.keys(neu).length > 0,
    aendere: (geaendert: Partial<T>) => inhalt.setze((alt) => behalte({ ...alt, ...geaendert }, anfang)),
    verwirf: () => inhalt.setze(KEINE),
    /** The fields have been saved as they stand here. What was typed since then still waits. */
    gesichert: () => inhalt.setze((jetzt) => behalte(jetzt, neu)),
  };
}
const KEINE = {};

// ---- what can be under way several times, and in any window

/** Each page holds one as long as it lives: so the main window learns what nobody works on any more. */
const schloss = (seite: string) => `qd.seite.${seite}`;
void navigator.locks?.request(schloss(seite), () => new Promise(() => undefined));
/** So long what a closing page has said last may be on its way, in milliseconds. */
const NACHZUEGLER = 1000;

export function vorhaben<T>(art: string) {
  const name = (nummer: string) => `${art}/${nummer}`;
  return {
    /** This window goes on with it. `nummer` stays the same for as long as it is the same thing. */
    nimm: (nummer: string) => void sende(name(nummer), null),
    lies: (nummer: string) => lies<T>(name(nummer)),
    alle: () => alle<T>(art),
    /** Keeps it at once. Null when there is nothing to lose any more. */
    sichere: (nummer: string, stand: T | null) => merke(name(nummer), stand),
    /** The same for every key. */
    sichereBald: (nummer: string, stand: () => T) => merkeBald(name(nummer), stand),
    /**
     * For the main window: hands over what an earlier run, or a window that has closed, has left behind. `doch`: another
     * window goes on with it after all, or it is done.
     */
    uebernimm(
      tu: (stand: T, nummer: string, klage: Klage | null) => void,
      doch: (nummer: string) => void = () => undefined,
    ): () => void {
      const uebernommen = new Map<string, string>();
      const bewacht = new Set([seite]);
      const sieh = einzeln(async () => {
        const blaetter = await liesBlaetter(`${art}/`);
        const { held = [] } = (await navigator.locks?.query()) ?? {};
        const arbeitet = new Set(held.map((s) => s.name));
        const verwaist = blaetter.filter((b) => !arbeitet.has(schloss(b.seite)));
        for (const { seite } of blaetter)
          if (arbeitet.has(schloss(seite)) && !bewacht.has(seite)) {
            bewacht.add(seite);
            void navigator.locks.request(schloss(seite), () => void setTimeout(sieh, NACHZUEGLER));
          }
        for (const blatt of uebernommen.keys())
          if (!verwaist.some((b) => b.name === blatt)) {
            uebernommen.delete(blatt);
            doch(blatt.slice(art.length + 1));
          }
        for (const { name, wert, klage } of verwaist) {
          if (uebernommen.get(name) === wert) continue;
          uebernommen.set(name, wert);
          tu(JSON.parse(wert) as T, name.slice(art.length + 1), klage);
        }
      });
      sieh();
      // Somebody begins something, or what a window had saved before it closed is refused.
      return beiNeuem("hinweise", sieh);
    },
  };
}
