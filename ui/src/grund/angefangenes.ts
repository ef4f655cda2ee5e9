// What the user has typed and nothing else keeps yet. It lies in the program, on its disk half a second after the key,
// where neither a closed window nor a killed program nor a power cut takes it, until it is saved, sent or given up.
// `formularplatz` keeps forms this way, and `vorhaben` what can be under way several times.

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

/** All of one kind, by what follows it in their names. */
export async function alle<T>(art: string): Promise<Map<string, T>> {
  const blaetter = await befehle.angefangenes({ anfang: `${art}/` }).catch(() => []);
  return new Map(blaetter.map(({ name, wert }) => [name.slice(art.length + 1), JSON.parse(wert) as T]));
}

export async function liesEines<T>(name: string): Promise<T | undefined> {
  const blaetter = await befehle.angefangenes({ anfang: name }).catch(() => []);
  const da = blaetter.find((b) => b.name === name);
  return da && (JSON.parse(da.wert) as T);
}

/** Earlier versions kept it in the storage of the pages: there it began so, and here it does. */
const FRUEHER: readonly (readonly [dort: string, hier: string])[] = [
  ["qd.fensterdraft.", "brief/"],
  ["qd.vorhaben.termin.", "termin/"],
  ["qd.vorhaben.aufgabe.", "aufgabe/"],
  ["qd.formular.", "formular/"],
  ["qd.unfertig.", "formular/felder "],
  ["qd.notiz.", "formular/notiz "],
  ["qd.assistent.entwuerfe", "formular/chat"],
];

async function ziehUm(): Promise<void> {
  for (const schluessel of Object.keys(localStorage))
    for (const [dort, hier] of FRUEHER) {
      if (!schluessel.startsWith(dort)) continue;
      const name = hier + schluessel.slice(dort.length);
      await befehle.angefangenes_merken({
        name,
        wert: localStorage.getItem(schluessel) ?? "",
        seite,
        nummer: 0,
      });
      localStorage.removeItem(schluessel);
    }
}

/** What stood in the forms when this window came up. */
export let frueheres: ReadonlyMap<string, unknown> = new Map();
let fertig = () => {};
/** Then `frueheres` is known. */
export const geladen = new Promise<void>((weiter) => (fertig = weiter));

export async function holeFrueheres(): Promise<void> {
  await ziehUm().catch(() => undefined);
  frueheres = await alle("formular");
  fertig();
}
