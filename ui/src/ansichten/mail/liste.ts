// The message list of the chosen folder, and which message is open.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import type { Nachricht } from "../../typen";
import { findeOrdner, ladeOrdner, postfaecher } from "../../zustand/postfach";
import { meldeAnderenFenstern } from "../../zustand/takte";
import { detail } from "../lesen/detail";
import { schliesseSuche } from "./suche";

export interface Liste {
  konto: string;
  ordner: string;
  /** Undefined until the first answer. */
  zeilen?: readonly Nachricht[];
  /** Messages with a prepared reply, and those that the assistant has looked at. */
  vermerkt: ReadonlySet<string>;
  eingeschaetzt: ReadonlySet<string>;
  fehler: string | null;
  laedt: boolean;
}

/** A message as the page points at it. The rows carry no account, so it travels along. */
export interface Bezug {
  id: string;
  konto: string;
}

export const liste = speicher<Liste | null>(null);
export const offen = speicher<Bezug | null>(null);

const KEINE: ReadonlySet<string> = new Set();
let lauf = 0;

export async function ladeListe(): Promise<void> {
  const vorher = liste.lies();
  if (!vorher) return;
  const { konto, ordner } = vorher;
  const meiner = ++lauf;
  const setze = (neu: Partial<Liste>) => {
    if (meiner === lauf) liste.setze((l) => l && { ...l, ...neu });
  };
  setze({ laedt: true });
  try {
    const zeilen = await befehle.messages({ folder: ordner, konto });
    setze({ zeilen, fehler: null, laedt: false });
    frischeDetailAuf(zeilen);
  } catch (e) {
    setze({ fehler: fehlertext(e), laedt: false });
    return;
  }
  const mengen = await Promise.allSettled([
    befehle.entwuerfe_vorhanden({ folder: ordner, konto }),
    befehle.assist_vorhanden({ folder: ordner, konto }),
  ]);
  const [vermerkt, eingeschaetzt] = mengen.map((m) => (m.status === "fulfilled" ? new Set(m.value) : KEINE));
  setze({ vermerkt, eingeschaetzt });
}

/** The open message shows the same marks as its row, also when another window changed them. */
function frischeDetailAuf(zeilen: readonly Nachricht[]): void {
  detail.setze((d) => {
    const z = d.wert && zeilen.find((x) => x.id === d.id);
    if (!d.wert || !z) return d;
    const { isRead, isFlagged, kategorien, antwort } = z;
    return { ...d, wert: { ...d.wert, isRead, isFlagged, kategorien, antwort } };
  });
}

export function waehleOrdner(konto: string, ordner: string): void {
  schliesseSuche();
  const da = liste.lies();
  if (da?.konto === konto && da.ordner === ordner) return;
  offen.setze(null);
  liste.setze({ konto, ordner, vermerkt: KEINE, eingeschaetzt: KEINE, fehler: null, laedt: true });
  void ladeListe();
}

const EINGANG = "ansicht.eingang";

/** Opens the inbox of the last run without waiting for accounts and folders. */
export function waehleLetztenEingang(): void {
  const da = liesSeite<Partial<Bezug> | null>(EINGANG, null);
  if (!liste.lies() && da?.konto && da.id) waehleOrdner(da.konto, da.id);
}

/** Opens the inbox of the current account, unless a folder that exists is open. */
export function waehleEingang(): void {
  const { aktuell, konten, ordner } = postfaecher.lies();
  const konto = aktuell ?? konten?.[0]?.adresse;
  const da = liste.lies();
  if (!konto || !ordner[konto]) return;
  const eingang = ordner[konto].find((o) => o.role === "inbox") ?? ordner[konto][0];
  if (!eingang) return;
  merkeSeite(EINGANG, { konto, id: eingang.id });
  const wartet = da && konten?.some((k) => k.adresse === da.konto) && !ordner[da.konto];
  if (!wartet && !(da && findeOrdner(da.konto, da.ordner))) waehleOrdner(konto, eingang.id);
}

export function aendereZeile(bezug: Bezug, neu: Partial<Nachricht>): void {
  liste.setze((l) => {
    if (!l?.zeilen || l.konto !== bezug.konto) return l;
    return { ...l, zeilen: l.zeilen.map((z) => (z.id === bezug.id ? { ...z, ...neu } : z)) };
  });
}

/** Takes a row out and opens its neighbour when it was the open one. */
export function nimmHeraus(bezug: Bezug): void {
  const l = liste.lies();
  const zeilen = l?.konto === bezug.konto ? l.zeilen : undefined;
  const stelle = zeilen?.findIndex((z) => z.id === bezug.id) ?? -1;
  if (l && zeilen && stelle >= 0) {
    liste.setze({ ...l, zeilen: zeilen.filter((z) => z.id !== bezug.id) });
  }
  if (offen.lies()?.id !== bezug.id) return;
  const nachbar = stelle >= 0 && zeilen ? (zeilen[stelle + 1] ?? zeilen[stelle - 1]) : undefined;
  offen.setze(nachbar ? { id: nachbar.id, konto: bezug.konto } : null);
}

/** Unread counts do not move the change counter: ask for them after own edits. */
export function zaehleNeu(konto: string): void {
  void ladeOrdner(konto);
  meldeAnderenFenstern();
}
