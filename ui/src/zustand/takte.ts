// The clocks, and what the page does when there is news.

import type { Grund, Klage, Postfachlage } from "../../programm";
import { grundVon, klageVon } from "../aufruf";
import { befehle } from "../befehle";
import { ohneBestandteile } from "../grund/gruende";
import { speicher, type Speicher } from "../grund/speicher";
import { beiNeuem, einzeln } from "../neues";
import type { Abgleichsbericht, Fortschritt, Status } from "../typen";
import { merkeGeholt } from "./geholt";
import { hinweisAus, hinweise, hinweiseDesProgramms, meldeAbgleich, ohneVerbindung } from "./hinweise";
import { folgeKonten, ladeAlleOrdner, ladeKonten, postfaecher } from "./postfach";
import { verbindeWieder } from "./wiederverbinden";

/** Calls every `ms`, but never twice at a time. Returns the way to end it. */
export function takt(ms: number, tu: () => Promise<unknown>): () => void {
  let laeuft = false;
  const uhr = setInterval(() => {
    if (laeuft) return;
    laeuft = true;
    tu()
      .catch(() => undefined)
      .finally(() => (laeuft = false));
  }, ms);
  return () => clearInterval(uhr);
}

/**
 * Calls every `ms` as long as there is something to do, and once more after that. A page at rest isn't woken for it.
 * `quelle` tells when that may have changed.
 */
export function taktBeiBedarf<T>(
  ms: number,
  quelle: Speicher<T>,
  bedarf: () => boolean,
  tu: () => Promise<unknown>,
): () => void {
  let ende: (() => void) | undefined;
  const beginne = () => {
    if (ende || !bedarf()) return;
    ende = takt(ms, async () => {
      const nochmal = bedarf();
      await tu();
      if (nochmal || bedarf()) return;
      ende?.();
      ende = undefined;
    });
  };
  const vergiss = quelle.horche(beginne);
  beginne();
  return () => {
    vergiss();
    ende?.();
  };
}

type Hoerer = () => void;
const hoerer = new Set<Hoerer>();
let geplant: ReturnType<typeof setTimeout> | undefined;
let zuletzt = -1000;
let meldungen = 0;

/** How many changes were reported: who didn't listen for a while sees whether one was missed. */
export const aenderungsstand = () => meldungen;

/** Calls when the store has changed: what is visible loads again. */
export function beiAenderung(tu: Hoerer): () => void {
  hoerer.add(tu);
  return () => hoerer.delete(tu);
}

/** At most once a second, however often changes are reported. */
export function meldeAenderung(): void {
  if (geplant !== undefined) return;
  geplant = setTimeout(
    () => {
      geplant = undefined;
      zuletzt = performance.now();
      meldungen++;
      for (const h of [...hoerer]) h();
    },
    Math.max(0, zuletzt + 1000 - performance.now()),
  );
}

// Marks, flags and categories do not move the program's counter. Windows tell each other.
const andere = new BroadcastChannel("qd.aenderung");
andere.onmessage = meldeAenderung;

export function meldeAnderenFenstern(): void {
  andere.postMessage(null);
}

/** For every window: notices when the program's store has changed. */
export function starteStandtakt(): () => void {
  return beiNeuem("bestand", meldeAenderung);
}

interface Abgleich {
  laeuft: boolean;
  fortschritt: Fortschritt | null;
}

export const abgleich = speicher<Abgleich>({ laeuft: false, fortschritt: null });
export const status = speicher<Status | null>(null);

async function ladeStatus(): Promise<void> {
  status.setze(await befehle.status());
}

let laeufe = 0;

async function holeZubehoer(adresse: string): Promise<void> {
  const geholt = await befehle.sync_zubehoer({ konto: adresse }).catch(() => null);
  if (geholt?.kalenderDa) merkeGeholt(adresse);
}

/** Contacts, appointments, tasks and notes of all accounts, one after the other. */
export async function gleicheZubehoerAb(): Promise<void> {
  for (const { adresse } of postfaecher.lies().konten ?? []) await holeZubehoer(adresse);
}

const NIE_ANGEKOMMEN: readonly Grund[] = ["aufruf", "unbekannt", "unverbunden", "unsicher"];

/**
 * After a change that failed: another device may have deleted or moved what it was for, and what had no answer may
 * have been done.
 */
export async function holeNachFehlschlag(fehler: unknown, konto: string): Promise<void> {
  if (!NIE_ANGEKOMMEN.includes(grundVon(fehler))) await holeZubehoer(konto);
}

function zeigeErgebnis(bericht: Abgleichsbericht): void {
  const teil = bericht.teilFehler;
  const bekannt = teil && postfaecher.lies().konten?.some((k) => k.adresse === teil.konto);
  hinweisAus("abgleich", teil && !bekannt ? ohneBestandteile(teil.klage.text) : null);
}

/** Otherwise everything that is shown would load again for nothing. */
const brachteNeues = (b: Abgleichsbericht): boolean =>
  b.upserted + b.deleted + b.versandt + b.haengtImPostausgang > 0 || b.teilFehler !== null;

const NOCHMAL = { text: "Noch einmal versuchen", tu: () => void gleicheAb() };

const gezeigteLagen = new Map<string, number>();

/** Answers whether there is something wrong with the current mailbox. */
function zeigeLagen(lagen: readonly Postfachlage[]): boolean {
  const { konten, aktuell } = postfaecher.lies();
  let gestoert = false;
  for (const { nummer, konto, bereich, klagen } of lagen) {
    gestoert ||= konto === aktuell && klagen.length > 0;
    const was = `${bereich}:${konto}`;
    if (gezeigteLagen.get(was) === nummer || !konten?.some((k) => k.adresse === konto)) continue;
    gezeigteLagen.set(was, nummer);
    meldeAbgleich(bereich, konto, klagen, ...(bereich === "post" && konto === aktuell ? [NOCHMAL] : []));
  }
  return gestoert;
}

let gesehen = 0;

/**
 * The program brings the mailboxes up to date by itself; here is what came of it, and how each of them is now.
 * `fehler`: why a sync that was asked for here has failed.
 */
async function ladeBericht(fehler?: Klage): Promise<void> {
  const bericht = await befehle.sync_bericht();
  const gestoert = zeigeLagen(bericht.lagen);
  // Of a sign-in each mailbox tells itself: it may have been renewed since.
  if (fehler && !gestoert && fehler.grund !== "anmeldung")
    meldeAbgleich("post", postfaecher.lies().aktuell ?? "", [fehler], NOCHMAL);
  if (bericht.nummer === gesehen) return;
  gesehen = bericht.nummer;
  if (bericht.ergebnis) zeigeErgebnis(bericht.ergebnis);
  for (const { konto, kalenderDa } of bericht.zubehoer) if (kalenderDa) merkeGeholt(konto);
}

let neuesKonto = false;

/** After an outage: what others entered meanwhile may begin soon. */
function gleicheAllesAb(): Promise<void> {
  laeufe = 0;
  return gleicheAb();
}

/** After an account was added: its mail and everything else, also when a sync is on its way without it. */
export function gleicheNeuesAb(): Promise<void> {
  laeufe = 0;
  neuesKonto = abgleich.lies().laeuft;
  return gleicheAb();
}

export async function gleicheAb(): Promise<void> {
  if (abgleich.lies().laeuft || !postfaecher.lies().konten?.length) return;
  abgleich.setze((a) => ({ ...a, laeuft: true }));
  const erster = postfaecher.lies().konten?.some((k) => k.nachrichten === 0);
  // A long sync: its mail shows as it arrives. The program's counter does not move for it.
  let bestand = Infinity;
  const endeFortschritt = beiNeuem(
    "abgleich",
    einzeln(async () => {
      const fortschritt = await befehle.sync_fortschritt();
      if (fortschritt.geholt > bestand) meldeAenderung();
      bestand = fortschritt.geholt;
      abgleich.setze((a) => (a.laeuft ? { ...a, fortschritt: fortschritt.laeuft ? fortschritt : null } : a));
    }),
  );
  let neues = true;
  let fehler: Klage | undefined;
  try {
    const bericht = await befehle.sync_now();
    zeigeErgebnis(bericht);
    neues = brachteNeues(bericht);
  } catch (e) {
    fehler = klageVon(e);
  } finally {
    endeFortschritt();
    abgleich.setze((a) => ({ ...a, laeuft: false, fortschritt: null }));
  }
  await ladeBericht(fehler).catch(() => undefined);
  if (erster) void ladeKonten();
  if (neues) meldeAenderung();
  else void ladeAlleOrdner(); // the server may count otherwise
  if (neuesKonto) {
    neuesKonto = false;
    return gleicheAb();
  }
  if (laeufe++ % 3 === 0) await gleicheZubehoerAb();
}

/** The clocks of the main window. */
export function starteHaupttakte(): () => void {
  const ladeHinweise = einzeln(async () => hinweiseDesProgramms(await befehle.hinweis()));
  const ende = [
    starteStandtakt(),
    beiAenderung(() => {
      void ladeStatus().catch(() => undefined);
      void ladeBericht().catch(() => undefined);
      void ladeAlleOrdner();
      void folgeKonten();
    }),
    taktBeiBedarf(
      10_000,
      hinweise,
      () => ohneVerbindung().length > 0,
      () => verbindeWieder(gleicheAllesAb),
    ),
    beiNeuem("hinweise", ladeHinweise),
    // Before a sync is over: one server may be silent, and the others have answered.
    beiNeuem(
      "hinweise",
      einzeln(() => ladeBericht()),
    ),
  ];
  ladeHinweise();
  void ladeStatus().catch(() => undefined);
  void ladeKonten().then(async () => {
    await ladeAlleOrdner();
    await gleicheAb();
  });
  return () => ende.forEach((e) => e());
}
