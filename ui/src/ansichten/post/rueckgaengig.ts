import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { meldeFehler } from "../../teile/Meldungen";
import { ladeListe, nimmHeraus, zaehleNeu } from "./liste";
import { liste, offen, type Bezug } from "./stand";
import { frischeTrefferAuf } from "./suche";

/** A move or deletion that can be taken back. */
export interface Schritt {
  was: "geloescht" | "verschoben";
  /** The name of the folder that it went to. */
  ziel: string;
  marke: string;
  post: Bezug & { ordner: string };
  /** It was being read, and is again afterwards. Opening any other would mark it as read. */
  offen: boolean;
}

const FRIST = 10_000;
const HOECHSTENS = 50;
// A message window closes after a move; the main window then offers to take it back.
const kanal = new BroadcastChannel("qd.rueckgaengig");

/** What the user did, the newest last. Strg+Z goes back through all of it. */
let schritte: readonly Schritt[] = [];
/** The steps of the last moments, for the bar that offers to take them back together. */
export const frische = speicher<readonly Schritt[]>([]);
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
  // The newest first, as they would go one by one.
  for (const schritt of [...welche].reverse()) await macheRueckgaengig(schritt);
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

/** Calls the job back. When the server has it already, the message goes the same way back. */
async function macheRueckgaengig({ marke, post, offen: warOffen }: Schritt): Promise<void> {
  const { id, konto, ordner } = post;
  try {
    if (!(await befehle.auftrag_verwerfen({ marke }))) await befehle.verschieben({ id, konto, ziel: ordner });
    const da = liste.lies();
    if (warOffen && da?.ordner === ordner && da.konto === konto) offen.setze({ id, konto });
  } catch (e) {
    meldeFehler(e);
  }
  void ladeListe();
  frischeTrefferAuf();
  zaehleNeu(konto);
}
