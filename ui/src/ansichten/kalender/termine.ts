// The appointments that the calendar shows: what the program has for the weeks around, and over it the
// user's own changes until the provider has answered.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { behalte, speicher } from "../../grund/speicher";
import { TAG_MS } from "../../grund/zeit";
import type { Termin } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import {
  benenneSerie,
  mitAenderungen,
  schluessel,
  zeigeBisGetan,
  type Aenderung,
} from "../ablage/aenderungen";
import { tageVon, zeitpunkt, type Tag } from "./tage";

interface Kalender {
  /** By account and block of four weeks. */
  bloecke: ReadonlyMap<string, readonly Termin[]>;
  aenderungen: readonly Aenderung<Termin>[];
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

const serieVon = ({ konto, serienMaster }: Termin): string | null =>
  serienMaster && schluessel({ konto, id: serienMaster });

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
      alle.set(schluessel(t), t);
      const serie = serieVon(t);
      if (serie) mitTeilen.add(serie);
    }
  // A series stands in the list beside its own first date until the next sync.
  for (const name of mitTeilen) alle.delete(name);
  const gezeigt = (t: Termin) => {
    const [erster, letzter] = tageVon(t);
    return !aus.includes(t.konto) && letzter >= von && erster <= bis;
  };
  return mitAenderungen([...alle.values()], k.aenderungen)
    .filter(gezeigt)
    .sort((a, b) => a.beginnMs - b.beginnMs || b.endeMs - a.endeMs || (a.id < b.id ? -1 : 1));
}

function ladeKonto(konto: string): Promise<unknown> {
  const namen = [...kalender.lies().bloecke.keys()].filter((n) => n.startsWith(`${konto} `));
  return Promise.all(namen.map((n) => ladeBlock(konto, Number(n.slice(konto.length + 1)))));
}

/**
 * The dates of a series that gets others keep their names by when they begin, and with them the focus. To be called again
 * once the new ones are here.
 */
function haltNamen(serie: { konto: string; id: string }, vorschau: readonly Termin[]): () => void {
  const namen = new Map<number, string>();
  const merke = (termine: readonly Termin[]) => {
    for (const t of termine) namen.set(t.beginnMs, schluessel(t));
  };
  const geholte = () =>
    [...kalender.lies().bloecke.values()].flat().filter((t) => serieVon(t) === schluessel(serie));
  const benenne = () =>
    benenneSerie(serie, [...geholte(), ...vorschau], ({ beginnMs }) => namen.get(beginnMs));
  merke(geholte());
  benenne();
  merke(vorschau);
  return benenne;
}

/** Shows a change until it is done. `serie`: the other dates of a series only come with a sync. */
export function aendere(
  e: { konto: string; id: string; serie: boolean },
  aenderung: Aenderung<Termin>,
  getan: Promise<unknown>,
): Promise<void> {
  const benenne = aenderung.neu?.[0]?.serienMaster ? haltNamen(e, aenderung.neu) : () => undefined;
  return zeigeBisGetan(kalender, aenderung, e, getan, async () => {
    if (e.serie) await befehle.sync_zubehoer({ konto: e.konto }).catch(() => undefined);
    await ladeKonto(e.konto);
    benenne();
  });
}
