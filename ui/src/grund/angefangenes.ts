// What the user has typed and nothing else keeps yet. It lies in the program, on its disk half a second after the key,
// where neither a closed window nor a killed program nor a power cut takes it, until it is saved, sent or given up.
// `formularplatz` keeps forms this way, and `vorhaben` what can be under way several times.

import type { Klage } from "../../programm";
import { befehle } from "../befehle";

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

/** What stood in the forms when this window came up. */
export let frueheres: ReadonlyMap<string, unknown> = new Map();
let fertig = () => {};
/** Then `frueheres` is known. */
export const geladen = new Promise<void>((weiter) => (fertig = weiter));

export async function holeFrueheres(): Promise<void> {
  frueheres = await alle("formular");
  fertig();
}
