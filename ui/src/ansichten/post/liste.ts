// How the message list is read and changed.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { erstDasBild } from "../../grund/bild";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import type { Nachricht } from "../../typen";
import type { Einschaetzung } from "../../typenDienste";
import { findeOrdner, ladeOrdner, postfaecher } from "../../zustand/postfach";
import { aenderungsstand, meldeAnderenFenstern } from "../../zustand/takte";
import { detail, folgeDerOffenen, merkeAenderung } from "./detail";
import { liste, offen, type Bezug, type Liste } from "./stand";
import { aendereTreffer, nimmTreffer, schliesseSuche } from "./suche";

const KEINE: ReadonlySet<string> = new Set();
let lauf = 0;

let aenderungen = 0;
let unterwegs = 0;
let nachholen = false;

/** Sends an edit. Rows that were read before it arrived would take it back for a moment. */
export async function mitAenderung<T>(sende: () => Promise<T>): Promise<T> {
  aenderungen++;
  unterwegs++;
  verlassene.clear();
  try {
    return await sende();
  } finally {
    unterwegs--;
    aenderungen++; // what began meanwhile may have been read before it arrived
    merkeAenderung();
    if (!unterwegs && nachholen) void ladeListe();
  }
}

/** Folders that were left, by account and id: who comes back sees them as they were, and then what is new. */
const verlassene = new Map<string, Liste>();
const HOECHSTENS_VERLASSEN = 2;

function verlasse(l: Liste): void {
  verlassene.set(`${l.konto}/${l.ordner}`, l);
  if (verlassene.size > HOECHSTENS_VERLASSEN) verlassene.delete(verlassene.keys().next().value!);
}

const ERSTE = 100;
const STUECK = 2500;
const HOECHSTENS = 10_000;

/**
 * The program's number for each row as it came. A list that is asked for again names what is here, and only what has
 * changed since comes anew. A row that was changed here is another object and has none.
 */
const staende = new WeakMap<Nachricht, number>();

async function liesNeues(
  frage: { folder: string; konto: string; ab: number; anzahl: number },
  da: readonly Nachricht[],
): Promise<readonly Nachricht[]> {
  const kennt = da.map((z) => staende.get(z) ?? 0);
  const { reihe, neue, staende: nummern } = await befehle.messages_neu({ ...frage, kennt });
  neue.forEach((z, i) => staende.set(z, nummern[i]!));
  if (reihe.length === da.length && reihe.every((platz, i) => platz === i)) return da;
  let naechste = 0;
  return reihe.map((platz) => (platz < 0 ? neue[naechste++] : da[platz])!);
}

/** The first screen at once, and the rest in pieces that leave the page free for the user. `da` is what is shown. */
async function liesZeilen(
  wo: { folder: string; konto: string },
  da: readonly Nachricht[],
  gilt: () => boolean,
  zeigeErste: (zeilen: readonly Nachricht[]) => void,
): Promise<readonly Nachricht[]> {
  if (da.length > ERSTE) return liesNeues({ ...wo, ab: 0, anzahl: HOECHSTENS }, da);
  // A message that arrives meanwhile moves the others on, and one of them comes twice.
  const zeilen = new Map<string, Nachricht>();
  for (
    let ab = 0, anzahl = ERSTE;
    ab < HOECHSTENS;
    ab += anzahl, anzahl = Math.min(STUECK, HOECHSTENS - ab)
  ) {
    const stueck = await liesNeues({ ...wo, ab, anzahl }, da);
    for (const z of stueck) if (!zeilen.has(z.id)) zeilen.set(z.id, z);
    if (stueck.length < anzahl || !gilt()) break;
    if (!ab) zeigeErste([...zeilen.values()]);
  }
  return [...zeilen.values()];
}

let gelesenBei = 0;

/** Whether something has changed since: while another view is shown, nobody reads the list anew. */
export const listeVeraltet = () => gelesenBei !== aenderungsstand();

export async function ladeListe(): Promise<void> {
  const vorher = liste.lies();
  if (!vorher) return;
  gelesenBei = aenderungsstand();
  const { konto, ordner } = vorher;
  const meiner = ++lauf;
  const stand = aenderungen;
  nachholen = false;
  const setze = (neu: Partial<Liste>) => {
    if (meiner === lauf) liste.setze((l) => l && { ...l, ...neu });
  };
  setze({ laedt: true });
  try {
    const zeilen = await liesZeilen(
      { folder: ordner, konto },
      vorher.zeilen ?? [],
      () => meiner === lauf && stand === aenderungen,
      (erste) => {
        if (vorher.zeilen || unterwegs) return;
        setze({ zeilen: erste, fehler: null });
        void erstDasBild(); // the others are a hundred times as many
      },
    );
    const folge = await folgeDerOffenen(zeilen, konto);
    if (meiner !== lauf) return;
    if (unterwegs) {
      nachholen = true;
      return;
    }
    if (stand !== aenderungen) return ladeListe();
    setze({ zeilen, fehler: null, laedt: false });
    folge?.();
    frischeDetailAuf(zeilen);
  } catch (e) {
    setze({ fehler: fehlertext(e), laedt: false });
    return;
  }
  const mengen = await Promise.allSettled([
    befehle.entwuerfe_vorhanden({ folder: ordner, konto }),
    befehle.assist_marken({ folder: ordner, konto }),
  ]);
  const [vermerkt, marken] = mengen;
  setze({
    vermerkt: vermerkt.status === "fulfilled" ? new Set(vermerkt.value) : KEINE,
    marken: new Map(marken.status === "fulfilled" ? marken.value.map((m) => [m.id, m]) : []),
  });
}

/** The open message shows the same marks as its row, also when another window changed them. */
function frischeDetailAuf(zeilen: readonly Nachricht[]): void {
  detail.setze((d) => {
    const z = d.wert && zeilen.find((x) => x.id === d.id);
    if (!d.wert || !z) return d;
    const { folder, isRead, isFlagged, kategorien, antwort } = z;
    return { ...d, wert: { ...d.wert, folder, isRead, isFlagged, kategorien, antwort } };
  });
}

/** What the user asked for: it takes the place of a search. */
export function waehleOrdner(konto: string, ordner: string): void {
  schliesseSuche();
  oeffneOrdner(konto, ordner);
}

function oeffneOrdner(konto: string, ordner: string): void {
  const da = liste.lies();
  if (da?.konto === konto && da.ordner === ordner) return;
  if (da?.zeilen && !da.fehler) verlasse(da);
  const gesehen = verlassene.get(`${konto}/${ordner}`);
  verlassene.delete(`${konto}/${ordner}`);
  if (gesehen) void erstDasBild();
  offen.setze(null);
  liste.setze(gesehen ?? { konto, ordner, vermerkt: KEINE, marken: new Map(), fehler: null, laedt: true });
  void ladeListe();
}

const EINGANG = "ansicht.eingang";

/** Opens the inbox of the last run without waiting for accounts and folders. */
export function waehleLetztenEingang(): void {
  const da = liesSeite<Partial<Bezug> | null>(EINGANG, null);
  if (!liste.lies() && da?.konto && da.id) oeffneOrdner(da.konto, da.id);
}

/** The same before the window is drawn. Ends when its first rows are there. */
export async function holeLetztenEingang(): Promise<void> {
  waehleLetztenEingang();
  if (!liste.lies()) return;
  await new Promise<void>((da) => {
    const vergiss = liste.horche(() => {
      const l = liste.lies();
      if (l && !l.zeilen && !l.fehler) return;
      vergiss();
      da();
    });
  });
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
  if (wartet || (da && findeOrdner(da.konto, da.ordner))) return;
  // Who is quick has begun a search before the folders are known.
  (da ? waehleOrdner : oeffneOrdner)(konto, eingang.id);
}

export function aendereZeile(bezug: Bezug, neu: Partial<Nachricht>): void {
  merkeAenderung();
  verlassene.clear();
  if (neu.isRead !== undefined) aendereTreffer(bezug, neu.isRead);
  liste.setze((l) => {
    if (!l?.zeilen || l.konto !== bezug.konto) return l;
    return { ...l, zeilen: l.zeilen.map((z) => (z.id === bezug.id ? { ...z, ...neu } : z)) };
  });
}

/** What was found out about a message while it was open. */
export function merkeEinschaetzung({ id, konto }: Bezug, { priority, needsReply }: Einschaetzung): void {
  liste.setze((l) => {
    if (l?.konto !== konto) return l;
    return { ...l, marken: new Map(l.marken).set(id, { id, priority, needsReply }) };
  });
}

function nachbar<T extends { id: string }>(reihe: readonly T[], id: string): T | undefined {
  const stelle = reihe.findIndex((z) => z.id === id);
  return stelle < 0 ? undefined : (reihe[stelle + 1] ?? reihe[stelle - 1]);
}

/** Shows a row again where it was. */
function setzeEin(wo: Liste, zeile: Nachricht): void {
  liste.setze((l) => {
    if (!l?.zeilen || l.konto !== wo.konto || l.ordner !== wo.ordner) return l;
    if (l.zeilen.some((z) => z.id === zeile.id)) return l;
    const aeltere = l.zeilen.findIndex((z) => z.receivedAt < zeile.receivedAt);
    return { ...l, zeilen: l.zeilen.toSpliced(aeltere < 0 ? l.zeilen.length : aeltere, 0, zeile) };
  });
}

/**
 * Takes a message out of the list and the hits, and opens its neighbour when it was the open one. Answers the way back
 * into the list. `ungesehen`: the user looks at another window, and what opened here would count as read.
 */
export function nimmHeraus(bezug: Bezug, ungesehen = false): () => void {
  const l = liste.lies();
  const zeilen = (l?.konto === bezug.konto && l.zeilen) || [];
  const zeile = zeilen.find((z) => z.id === bezug.id);
  const zurueck = () => void (l && zeile && setzeEin(l, zeile));
  if (l && zeilen.length) liste.setze({ ...l, zeilen: zeilen.filter((z) => z.id !== bezug.id) });
  const treffer = nimmTreffer(bezug);
  if (offen.lies()?.id !== bezug.id) return zurueck;
  const reihe: readonly { id: string; konto?: string }[] = treffer ?? zeilen;
  const neben = ungesehen ? undefined : nachbar(reihe, bezug.id);
  offen.setze(neben ? { id: neben.id, konto: neben.konto ?? bezug.konto } : null);
  return zurueck;
}

/** Unread counts do not move the change counter: ask for them after own edits. */
export function zaehleNeu(konto: string): void {
  void ladeOrdner(konto);
  meldeAnderenFenstern();
}
