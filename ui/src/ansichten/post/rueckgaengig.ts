import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { melde } from "../../teile/Meldungen";
import { ladeListe, nimmHeraus, zaehleNeu } from "./liste";
import { liste, offen, type Bezug } from "./stand";
import { frischeTrefferAuf } from "./suche";

const zuletztGezogen = new Map<string, number>();
const ABSTAND = 2000;
const AUFSCHUB = 2500;

/** Fetches a folder anew, at most once every 2 s; a call in between is put off. */
async function zieheNach(ordner: string, konto: string): Promise<void> {
  const schluessel = `${konto}\n${ordner}`;
  if (performance.now() - (zuletztGezogen.get(schluessel) ?? -Infinity) < ABSTAND) {
    await new Promise((weiter) => setTimeout(weiter, AUFSCHUB));
  }
  zuletztGezogen.set(schluessel, performance.now());
  await befehle.ordner_nachziehen({ ordner, konto });
}

/** The id that a message has at the provider after a move, once the job is through. */
async function neueKennung(marke: string): Promise<string | null> {
  for (let versuch = 0; versuch <= 10; versuch++) {
    if (versuch) await new Promise((weiter) => setTimeout(weiter, 1000));
    const { erledigt, kennung } = await befehle.auftrag_stand({ marke });
    if (erledigt && kennung) return kennung;
  }
  return null;
}

/** A move or deletion that can be taken back. */
export interface Schritt {
  was: "geloescht" | "verschoben";
  /** The name of the folder that it went to. */
  ziel: string;
  marke: string;
  post: Bezug & { ordner: string };
}

const FRIST = 10_000;
const HOECHSTENS = 50;
// A message window closes after a move; the main window then offers to take it back.
const kanal = new BroadcastChannel("qd.rueckgaengig");

/** What the user did, the newest last. Strg+Z goes back through all of it. */
let schritte: readonly Schritt[] = [];
/** The steps of the last moments, for the bar that offers to take them back together. */
export const frische = speicher<readonly Schritt[]>([]);
/** So many are on their way back. That takes a moment once the provider knows of the step. */
export const unterwegs = speicher(0);
let uhr: ReturnType<typeof setTimeout> | undefined;

function merke(schritt: Schritt): void {
  schritte = [...schritte, schritt].slice(-HOECHSTENS);
  frische.setze((alle) => [...alle, schritt]);
  clearTimeout(uhr);
  uhr = setTimeout(vergissFrische, FRIST);
}

export function vergissFrische(): void {
  frische.setze([]);
}

async function nimmZurueck(welche: readonly Schritt[]): Promise<void> {
  schritte = schritte.filter((s) => !welche.includes(s));
  frische.setze((alle) => alle.filter((s) => !welche.includes(s)));
  unterwegs.setze((n) => n + welche.length);
  // The newest first, as they would go one by one.
  for (const { marke, post } of [...welche].reverse()) {
    await macheRueckgaengig(marke, post);
    unterwegs.setze((n) => n - 1);
  }
}

/** Takes back everything that the bar counts. */
export function nimmFrischeZurueck(): Promise<void> {
  return nimmZurueck(frische.lies());
}

let kommend: Promise<unknown> = Promise.resolve();

/**
 * Does something that can be taken back once the program has answered. Strg+Z waits for that, and answers can overtake
 * each other: `davor` ends when all that was begun earlier has its place.
 */
export function alsSchritt<T>(tu: (davor: Promise<unknown>) => Promise<T>): Promise<T> {
  const getan = tu(kommend);
  kommend = Promise.allSettled([kommend, getan]).then(() => undefined);
  return getan;
}

/** Takes back one step, then the one before it. */
export async function nimmLetztenZurueck(): Promise<void> {
  await kommend;
  const letzter = schritte.at(-1);
  if (letzter) await nimmZurueck([letzter]);
}

export function bieteRueckgaengig(schritt: Schritt): void {
  if (new URLSearchParams(location.search).has("fenster")) kanal.postMessage(schritt);
  else merke(schritt);
}

export function nimmAngeboteAn(): () => void {
  kanal.onmessage = (e: MessageEvent<Schritt>) => {
    nimmHeraus(e.data.post);
    merke(e.data);
  };
  return () => void (kanal.onmessage = null);
}

/** Takes back a move or deletion: from the queue when it still waits there, else by moving back. */
async function macheRueckgaengig(marke: string, post: Bezug & { ordner: string }): Promise<void> {
  const { id, konto, ordner } = post;
  try {
    let zurueck: boolean;
    if (await befehle.auftrag_verwerfen({ marke })) {
      zurueck = await befehle.nachricht_zurueckholen({ id, konto });
      if (zurueck && liste.lies()?.ordner === ordner) offen.setze({ id, konto });
    } else {
      const kennung = await neueKennung(marke);
      zurueck = kennung !== null;
      if (kennung !== null) {
        await befehle.verschieben({ id: kennung, konto, ziel: ordner });
        await zieheNach(ordner, konto);
      }
    }
    if (!zurueck) melde("Die Nachricht ließ sich nicht zurückholen.", "fehler");
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
  void ladeListe();
  frischeTrefferAuf();
  zaehleNeu(konto);
}
