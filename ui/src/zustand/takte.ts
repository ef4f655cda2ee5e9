// The clocks, and what the page does when there is news.

import type { Grund, Klage } from "../../programm";
import { fehltHier, grundVon, klageVon } from "../aufruf";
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
  /** Jobs of all accounts that were still open after the last sync. */
  haengt: number;
}

export const abgleich = speicher<Abgleich>({ laeuft: false, fortschritt: null, haengt: 0 });
export const status = speicher<Status | null>(null);

async function ladeStatus(): Promise<void> {
  status.setze(await befehle.status());
}

let laeufe = 0;

function zeigeZubehoer(
  konto: string,
  { klagen, kalenderDa }: { klagen: Klage[]; kalenderDa: boolean },
): void {
  meldeAbgleich("zubehoer", konto, klagen);
  if (kalenderDa) merkeGeholt(konto);
}

async function holeZubehoer(adresse: string): Promise<boolean> {
  try {
    const geholt = await befehle.sync_zubehoer({ konto: adresse });
    zeigeZubehoer(adresse, geholt);
    return geholt.neues;
  } catch (e) {
    // An account whose provider is not attached right now has nothing to fetch.
    if (!fehltHier(e)) meldeAbgleich("zubehoer", adresse, [klageVon(e)]);
    return true; // what came before it failed
  }
}

/** Contacts, appointments, tasks and notes of all accounts, one after the other. */
export async function gleicheZubehoerAb(): Promise<void> {
  let neues = false;
  for (const { adresse } of postfaecher.lies().konten ?? []) neues = (await holeZubehoer(adresse)) || neues;
  if (neues) meldeAenderung();
}

const NIE_ANGEKOMMEN: readonly Grund[] = ["aufruf", "unbekannt", "unverbunden", "unsicher"];

/**
 * After a change that failed: another device may have deleted or moved what it was for, and what had no answer may
 * have been done.
 */
export async function holeNachFehlschlag(fehler: unknown, konto: string): Promise<void> {
  if (!NIE_ANGEKOMMEN.includes(grundVon(fehler)) && (await holeZubehoer(konto))) meldeAenderung();
}

function zeigeErgebnis(bericht: Abgleichsbericht): void {
  const konto = postfaecher.lies().aktuell ?? "";
  abgleich.setze((a) => ({ ...a, haengt: bericht.haengtImPostausgang }));
  meldeAbgleich("post", konto, []);
  const teil = bericht.teilFehler;
  const andere = (postfaecher.lies().konten ?? []).map((k) => k.adresse).filter((a) => a !== konto);
  hinweisAus("abgleich", teil && !andere.includes(teil.konto) ? ohneBestandteile(teil.klage.text) : null);
  const alle = teil ? [teil, ...bericht.weitereFehler] : [];
  for (const adresse of andere)
    meldeAbgleich(
      "post",
      adresse,
      alle.flatMap((f) => (f.konto === adresse ? [f.klage] : [])),
    );
}

/** Otherwise everything that is shown would load again for nothing. */
const brachteNeues = (b: Abgleichsbericht): boolean =>
  b.upserted + b.deleted + b.versandt + b.haengtImPostausgang > 0 || b.teilFehler !== null;

function zeigeFehlschlag(klage: Klage): void {
  meldeAbgleich("post", postfaecher.lies().aktuell ?? "", [klage], {
    text: "Noch einmal versuchen",
    tu: () => void gleicheAb(),
  });
}

let gesehen = 0;

/** The program brings the mailboxes up to date by itself; here is what came of it. */
async function ladeBericht(): Promise<void> {
  const { nummer, ergebnis, fehler, zubehoer } = await befehle.sync_bericht();
  if (nummer === gesehen) return;
  gesehen = nummer;
  if (ergebnis) zeigeErgebnis(ergebnis);
  else if (fehler) zeigeFehlschlag(fehler);
  for (const z of zubehoer) zeigeZubehoer(z.konto, z);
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
  try {
    const bericht = await befehle.sync_now();
    zeigeErgebnis(bericht);
    neues = brachteNeues(bericht);
  } catch (e) {
    zeigeFehlschlag(klageVon(e));
  } finally {
    endeFortschritt();
    abgleich.setze((a) => ({ ...a, laeuft: false, fortschritt: null }));
  }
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
  ];
  ladeHinweise();
  void ladeStatus().catch(() => undefined);
  void ladeKonten().then(async () => {
    await ladeAlleOrdner();
    await gleicheAb();
  });
  return () => ende.forEach((e) => e());
}
