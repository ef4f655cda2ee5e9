// Accounts and folders, as every view of this window knows them.

import { fehlertext, fehltHier, grundVon } from "../aufruf";
import { befehle } from "../befehle";
import { imHauptfenster } from "../grund/hauptfenster";
import { speicher } from "../grund/speicher";
import type { Kontoangabe, Ordner } from "../typen";
import { weg } from "./weg";

interface Postfachstand {
  /** Undefined until the first answer. */
  konten?: Kontoangabe[];
  aktuell: string | null;
  ordner: Readonly<Record<string, Ordner[]>>;
  fehler: string | null;
}

export const postfaecher = speicher<Postfachstand>({ aktuell: null, ordner: {}, fehler: null });

let kontenLauf = 0;
let neuester = Promise.resolve();

/** Ends when the accounts are known as they are now, also when somebody else asks for them meanwhile. */
export function ladeKonten(): Promise<void> {
  return (neuester = frageKonten(++kontenLauf));
}

async function frageKonten(lauf: number): Promise<void> {
  try {
    const [konten, aktuell] = await Promise.all([befehle.konten(), befehle.konto_aktuell()]);
    // The first answer is better than none.
    if (lauf !== kontenLauf && postfaecher.lies().konten) return neuester;
    // Nobody counts the unread mail of an account that is gone.
    const bleibt = ([konto]: [string, unknown]) => konten.some((k) => k.adresse === konto);
    postfaecher.setze((p) => {
      const alle = Object.entries(p.ordner);
      const ordner = alle.every(bleibt) ? p.ordner : Object.fromEntries(alle.filter(bleibt));
      return { ...p, konten, aktuell, ordner, fehler: null };
    });
  } catch (e) {
    if (lauf !== kontenLauf) return neuester;
    postfaecher.setze((p) => ({ ...p, fehler: fehlertext(e) }));
  }
}

/**
 * Where something new goes that was begun for this account: to the current one when it was removed since. Without any
 * account the program keeps tasks and notes all the same.
 */
export function bleibendesKonto(konto: string): string {
  const { konten, aktuell } = postfaecher.lies();
  if (!konten || konten.some((k) => k.adresse === konto)) return konto;
  return aktuell ?? konten[0]?.adresse ?? "";
}

/** Whether the account was removed. Nobody knows before the accounts are read. */
export const istEntfernt = (konto: string): boolean => bleibendesKonto(konto) !== konto;

let hier = () => "";
/** For the kind of window, which knows in which mailbox the user is. */
export const setzeHier = (welches: typeof hier): void => void (hier = welches);

/** Whose folder a view beside the mail shows. */
const gezeigte = new Map<string, string>();
export function merkeFachkonto(konto: string | undefined): void {
  if (konto) gezeigte.set(weg.lies().id, konto);
  else gezeigte.delete(weg.lies().id);
}

/** The mailbox in which the user is. A letter that names none is written there. */
export const arbeitskonto = (): string => bleibendesKonto(gezeigte.get(weg.lies().id) ?? hier());

/** Where he makes something for himself: others read in a shared one, so it goes to the account that opens it. */
export function eigenesKonto(konto = arbeitskonto()): string {
  return postfaecher.lies().konten?.find((k) => k.adresse === konto)?.haupt ?? konto;
}

/**
 * Whether a change was refused because the entry is gone: another device has deleted it, or its account was removed
 * here. One that merely isn't connected right now still has it.
 */
export const istWeg = (fehler: unknown, konto: string): boolean =>
  grundVon(fehler) === "weg" || (fehltHier(fehler) && istEntfernt(konto));

/** Before something is saved. Only the main window follows which accounts are left, the others ask for it. */
export async function kenneKonten(): Promise<void> {
  if (!postfaecher.lies().konten || !imHauptfenster()) await ladeKonten();
}

const ordnerLauf = new Map<string, number>();

export async function ladeOrdner(konto: string): Promise<void> {
  const lauf = (ordnerLauf.get(konto) ?? 0) + 1;
  ordnerLauf.set(konto, lauf);
  try {
    const ordner = await befehle.folders({ konto });
    if (lauf === ordnerLauf.get(konto)) {
      postfaecher.setze((p) => ({ ...p, ordner: { ...p.ordner, [konto]: ordner }, fehler: null }));
    }
  } catch (e) {
    if (lauf === ordnerLauf.get(konto)) postfaecher.setze((p) => ({ ...p, fehler: fehlertext(e) }));
  }
}

/** Whether the account's provider does this at all: what it refuses isn't offered. */
export function kann(konto: string, was: "notizordner" | "rules"): boolean {
  const k = postfaecher.lies().konten?.find((eines) => eines.adresse === konto);
  return (was === "notizordner" ? k?.notizordner : k?.kann?.rules) ?? true;
}

export async function ladeAlleOrdner(): Promise<void> {
  await Promise.all((postfaecher.lies().konten ?? []).map((k) => ladeOrdner(k.adresse)));
}

/** Mailboxes that others share come and go by themselves, and another window may remove one. */
export async function folgeKonten(): Promise<void> {
  const da = postfaecher.lies().konten;
  const jetzt = await befehle.konten().catch(() => undefined);
  const dieselben = (k: Kontoangabe, i: number) => k.adresse === da![i]?.adresse;
  if (!da || !jetzt || (da.length === jetzt.length && jetzt.every(dieselben))) return;
  await ladeKonten();
  await ladeAlleOrdner();
}

export function ordnerVon(konto: string): Ordner[] {
  return postfaecher.lies().ordner[konto] ?? [];
}

export function findeOrdner(konto: string, id: string): Ordner | undefined {
  return ordnerVon(konto).find((o) => o.id === id);
}
