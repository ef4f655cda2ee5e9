// The appointments that the calendar shows: what the program has for the weeks around, and over it the
// user's own changes until the provider has answered.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { behalte, speicher } from "../../grund/speicher";
import { TAG_MS } from "../../grund/zeit";
import type { Termin } from "../../typen";
import { ladeBestand } from "../../zustand/bestand";
import { postfaecher } from "../../zustand/postfach";
import { holeNachFehlschlag, meldeAnderenFenstern } from "../../zustand/takte";
import { tageVon, zeitpunkt, type Tag } from "./tage";

/** A change that shows at once. It works on every appointment; null takes one away. */
interface Aenderung {
  nummer: number;
  wirkt: (t: Termin) => Termin | null;
  neu?: readonly Termin[];
}

interface Kalender {
  /** By account and block of four weeks. */
  bloecke: ReadonlyMap<string, readonly Termin[]>;
  aenderungen: readonly Aenderung[];
  /** Once all calendars were read. Until then none shows: they would come one by one, and what stands would jump. */
  geladen: boolean;
  fehler: string | null;
}

export const kalender = speicher<Kalender>({
  bloecke: new Map(),
  aenderungen: [],
  geladen: false,
  fehler: null,
});

const BLOCK = 28;
const blockVon = (tag: Tag) => Math.floor((tag + 3) / BLOCK);
const blockname = (konto: string, block: number) => `${konto} ${block}`;

const unterwegs = new Map<string, Promise<void>>();
const laeufe = new Map<string, number>();

/** Those of the days from `von` until before `ende`, and perhaps a few beside them. */
export function holeTermine(konto: string, von: Tag, ende: Tag): Promise<Termin[]> {
  // Whole days lie on UTC midnights, the others on those here.
  const vonMs = Math.min(zeitpunkt(von), von * TAG_MS);
  const bisMs = Math.max(zeitpunkt(ende), ende * TAG_MS);
  return befehle.termine({ vonMs, bisMs, konto });
}

function ladeBlock(konto: string, block: number): Promise<void> {
  const name = blockname(konto, block);
  const lauf = (laeufe.get(name) ?? 0) + 1;
  laeufe.set(name, lauf);
  const erster = block * BLOCK - 3;
  const fertig = holeTermine(konto, erster, erster + BLOCK)
    .then(
      (termine) => {
        // Somebody has asked again since: that answer is the one to wait for.
        if (laeufe.get(name) !== lauf) return unterwegs.get(name);
        kalender.setze((k) => {
          const alt = k.bloecke.get(name);
          const neu = behalte(alt, termine);
          return neu === alt && !k.fehler
            ? k
            : { ...k, fehler: null, bloecke: new Map(k.bloecke).set(name, neu) };
        });
      },
      (e: unknown) => kalender.setze((k) => ({ ...k, fehler: fehlertext(e) })),
    )
    .finally(() => unterwegs.get(name) === fertig && unterwegs.delete(name));
  unterwegs.set(name, fertig);
  return fertig;
}

function bloecke(von: Tag, bis: Tag): [string, number][] {
  const alle: [string, number][] = [];
  for (const { adresse } of postfaecher.lies().konten ?? [])
    for (let b = blockVon(von); b <= blockVon(bis); b++) alle.push([adresse, b]);
  return alle;
}

/** Reads what is missing for these days, and then for the ones beside them. */
export async function ladeTage(von: Tag, bis: Tag): Promise<void> {
  const hole = ([konto, block]: [string, number]) => {
    const name = blockname(konto, block);
    return unterwegs.get(name) ?? (kalender.lies().bloecke.has(name) ? undefined : ladeBlock(konto, block));
  };
  const gefragt = bloecke(von, bis);
  await Promise.all(gefragt.map(hole));
  if (gefragt.length) kalender.setze((k) => (k.geladen ? k : { ...k, geladen: true }));
  void Promise.all(bloecke(von - BLOCK, bis + BLOCK).map(hole));
}

/** Reads these days again and forgets those far away. What is shown stays until the answers are here. */
export async function ladeNeu(von: Tag, bis: Tag): Promise<void> {
  const nah = bloecke(von - BLOCK, bis + BLOCK);
  const namen = new Set(nah.map(([konto, block]) => blockname(konto, block)));
  kalender.setze((k) =>
    [...k.bloecke.keys()].every((n) => namen.has(n))
      ? k
      : { ...k, bloecke: new Map([...k.bloecke].filter(([n]) => namen.has(n))) },
  );
  await Promise.all(nah.map(([konto, block]) => ladeBlock(konto, block)));
}

/** Called off, or declined: the time is free. */
export function findetStatt(t: Termin): boolean {
  return !t.entfaellt && t.zusage !== "abgesagt";
}

/** The appointments that touch these days, earliest first. */
export function termineZwischen(
  k: Omit<Kalender, "fehler">,
  von: Tag,
  bis: Tag,
  aus: readonly string[] = [],
): Termin[] {
  if (!k.geladen) return [];
  const alle = new Map<string, Termin>();
  const mitTeilen = new Set<string>();
  for (const block of k.bloecke.values())
    for (const t of block) {
      alle.set(`${t.konto} ${t.id}`, t);
      if (t.serienMaster) mitTeilen.add(`${t.konto} ${t.serienMaster}`);
    }
  // A series stands in the list beside its own first date until the next sync.
  for (const name of mitTeilen) alle.delete(name);
  const gefunden: Termin[] = [];
  const nimm = (t: Termin | null, ab: number) => {
    for (let i = ab; t && i < k.aenderungen.length; i++) t = k.aenderungen[i]!.wirkt(t);
    if (!t || aus.includes(t.konto)) return;
    const [erster, letzter] = tageVon(t);
    if (letzter >= von && erster <= bis) gefunden.push(t);
  };
  for (const t of alle.values()) nimm(t, 0);
  k.aenderungen.forEach((a, i) => a.neu?.forEach((t) => nimm(t, i + 1)));
  return gefunden.sort((a, b) => a.beginnMs - b.beginnMs || b.endeMs - a.endeMs || (a.id < b.id ? -1 : 1));
}

// Writing. The program takes each change at once, and carries out those of one appointment one after the other.

const neueKennungen = new Map<string, string>();
let nummer = 0;

export function kennungVon(id: string): string {
  const neu = neueKennungen.get(id);
  return neu === undefined ? id : kennungVon(neu);
}

const ersteKennungen = new Map<string, string>();

/** The name of an appointment for as long as the window is open, whatever id it gets. */
export function schluesselVon({ konto, id }: { konto: string; id: string }): string {
  return `${konto} ${ersteKennungen.get(id) ?? id}`;
}

function ladeKonto(konto: string): Promise<unknown> {
  const namen = [...kalender.lies().bloecke.keys()].filter((n) => n.startsWith(`${konto} `));
  return Promise.all(namen.map((n) => ladeBlock(konto, Number(n.slice(konto.length + 1)))));
}

/** The dates of a series keep the names under which they were shown first, and with them the focus. */
function benenne(vorschau: readonly Termin[]): void {
  const namen = new Map(vorschau.map((t) => [`${kennungVon(t.serienMaster ?? "")} ${t.beginnMs}`, t.id]));
  for (const block of kalender.lies().bloecke.values())
    for (const t of block) {
      const name = t.serienMaster && namen.get(`${t.serienMaster} ${t.beginnMs}`);
      if (name) ersteKennungen.set(t.id, name);
    }
}

/**
 * Shows a change until it is done. When it is refused, it is taken back and the promise fails.
 * `serie`: the other dates of a series only come with a sync.
 */
export async function aendere(
  { konto, id, serie }: { konto: string; id: string; serie: boolean },
  wie: Omit<Aenderung, "nummer">,
  getan: Promise<string | null>,
): Promise<void> {
  const aenderung = { ...wie, nummer: ++nummer };
  kalender.setze((k) => ({ ...k, aenderungen: [...k.aenderungen, aenderung] }));
  try {
    const neu = await getan;
    if (neu && neu !== kennungVon(id)) {
      ersteKennungen.set(neu, ersteKennungen.get(id) ?? id);
      neueKennungen.set(kennungVon(id), neu);
    }
    if (serie) await befehle.sync_zubehoer({ konto }).catch(() => undefined);
    await ladeKonto(konto);
    if (serie && wie.neu) benenne(wie.neu);
    meldeAnderenFenstern();
    ladeBestand();
  } catch (e) {
    void holeNachFehlschlag(e, konto);
    throw e;
  } finally {
    kalender.setze((k) => ({ ...k, aenderungen: k.aenderungen.filter((a) => a !== aenderung) }));
  }
}
