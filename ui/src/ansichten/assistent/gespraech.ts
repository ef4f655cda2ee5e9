// The conversation that the panel shows, and everything that is done with it.

import type { Grenzen } from "../../../programm";
import { fehlertext, fehltHier } from "../../aufruf";
import { befehle } from "../../befehle";
import { frueheres, geladen, merke, merkeBald } from "../../grund/getipptes";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import { beiNeuem } from "../../neues";
import { meldeFehler } from "../../teile/Meldungen";
import type { Assistentenstand, Chatnachricht, Gespraech } from "../../typenAssistent";
import { arbeitskonto } from "../../zustand/postfach";
import { liesFreigabe } from "./freigabe";

export const ALLGEMEIN = 1;
const NEUER_TITEL = "Neues Gespräch";
/** The program refuses longer ones. Bytes, not characters. */
export const LAENGSTE_NACHRICHT: Grenzen["chatnachricht"] = 20_000;
const LAENGSTER_BEZUG = 4000;
/** As many messages come with each state. */
const JE_STAND = 150;

export interface Chat {
  gespraech: number;
  /** Of this conversation; null until it is known. */
  stand: Assistentenstand | null;
  /** All that are known, also those that no longer come with the state. */
  nachrichten: readonly Chatnachricht[];
  /** Nothing older is left to fetch. */
  vollstaendig: boolean;
  /** Just sent, not yet part of a state. */
  unterwegs: string | null;
  fehler: string | null;
}

/** The status line while nothing is under way. */
export const BEREIT = "Bereit";

const leer = (gespraech: number): Chat => ({
  gespraech,
  stand: null,
  nachrichten: [],
  vollstaendig: false,
  unterwegs: null,
  fehler: null,
});

export const chat = speicher<Chat>(leer(Number(liesSeite("assistent.gespraech", ALLGEMEIN)) || ALLGEMEIN));
export const offen = speicher<boolean>(liesSeite<boolean>("assistent.offen", false));

/** The message that a question is about. */
export interface Mailbezug {
  id: string;
  konto: string;
  betreff: string;
}
export const bezug = speicher<Mailbezug | null>(null);

/** Counts up when the input is to have the focus. */
export const eingabeRuf = speicher(0);

export function zeigeAssistent(an: boolean): void {
  merkeSeite("assistent.offen", an);
  offen.setze(an);
  if (an) eingabeRuf.setze((n) => n + 1);
}

/** What a link of the panel shows must not lie below it, where the window has no room for both. */
export function gibPlatz(): void {
  if (matchMedia("(max-width: 1299px)").matches) zeigeAssistent(false);
}

/** Asks about a message: the question itself is for the user to write. */
export function frageZu(mail: Mailbezug): void {
  bezug.setze(mail);
  zeigeAssistent(true);
}

// ---- texts that are being written, one for each conversation

export const entwuerfe = speicher<Readonly<Record<string, string>>>({});
const ENTWUERFE = "formular/chat";
void geladen.then(() =>
  entwuerfe.setze((jetzt) => ({ ...(frueheres.get("chat") as Record<string, string>), ...jetzt })),
);

export function schreibe(gespraech: number, text: string): void {
  entwuerfe.setze(({ [gespraech]: _, ...andere }) => (text ? { ...andere, [gespraech]: text } : andere));
  merkeBald(ENTWUERFE, entwuerfe.lies);
}

// ---- into which of them something was pasted: they may be a stranger's words, whatever was changed since

const eingefuegt = speicher<Readonly<Record<string, boolean>>>({});
const EINGEFUEGT = "formular/chat-eingefuegt";
void geladen.then(() =>
  eingefuegt.setze((jetzt) => ({
    ...(frueheres.get("chat-eingefuegt") as Record<string, boolean> | undefined),
    ...jetzt,
  })),
);

/** As `schreibe`, with a text into which the user has pasted or dropped something. */
export function fuegeEin(gespraech: number, text: string): void {
  eingefuegt.setze((e) => ({ ...e, [gespraech]: true }));
  merkeBald(EINGEFUEGT, eingefuegt.lies);
  schreibe(gespraech, text);
}

// ---- state

/** A late answer stands below its question, so the newest message need not be the last one. */
const juengste = (nachrichten: readonly Chatnachricht[]) =>
  nachrichten.reduce((id, n) => Math.max(id, n.id), 0);

/** The messages of the new state behind the older ones; what has not changed stays the same object. */
export function verbinde(
  alt: readonly Chatnachricht[],
  neu: readonly Chatnachricht[],
): readonly Chatnachricht[] {
  if (!neu.length) return [];
  const erste = Math.min(...neu.map((n) => n.id));
  const bekannt = new Map(alt.map((n) => [n.id, n]));
  const gleich = neu.map((n) => (bekannt.get(n.id)?.text === n.text ? bekannt.get(n.id)! : n));
  // Between the two some may be missing: then only the new ones are certain.
  const aeltere = bekannt.has(erste) ? alt.filter((n) => n.id < erste) : [];
  const alle = [...aeltere, ...gleich];
  return alle.length === alt.length && alle.every((n, i) => n === alt[i]) ? alt : alle;
}

function kamAn(c: Chat, nachrichten: readonly Chatnachricht[]): boolean {
  const zuletzt = juengste(c.nachrichten);
  return nachrichten.some((n) => n.id > zuletzt && n.rolle === "nutzer" && n.text === c.unterwegs);
}

let gefragt = 0;
let gezeigt = 0;
let laufend = 0;
let zuletzt = 0;

/** Ends with a state that is at least as new as the call. */
export async function lade(): Promise<void> {
  const { gespraech } = chat.lies();
  const meine = ++gefragt;
  laufend++;
  zuletzt = performance.now();
  try {
    const stand = await befehle.agent_stand({ gespraech });
    if (meine < gezeigt || chat.lies().gespraech !== gespraech) return;
    gezeigt = meine;
    chat.setze((c) => {
      const nachrichten = verbinde(c.nachrichten, stand.nachrichten);
      const luecke = c.nachrichten.length > 0 && nachrichten[0]?.id !== c.nachrichten[0]!.id;
      return {
        ...c,
        stand,
        nachrichten,
        vollstaendig: stand.nachrichten.length < JE_STAND || (c.vollstaendig && !luecke),
        // It never stands there twice.
        unterwegs: kamAn(c, nachrichten) ? null : c.unterwegs,
        fehler: null,
      };
    });
  } catch (e) {
    if (meine < gezeigt || chat.lies().gespraech !== gespraech) return;
    if (fehltHier(e) && gespraech !== ALLGEMEIN) waehle(ALLGEMEIN);
    else chat.setze((c) => ({ ...c, fehler: fehlertext(e) }));
  } finally {
    laufend--;
  }
}

export async function ladeAeltere(): Promise<void> {
  const { gespraech } = chat.lies();
  try {
    const { nachrichten } = await befehle.agent_export({ gespraech });
    chat.setze((c) =>
      c.gespraech === gespraech
        ? { ...c, nachrichten: verbinde(c.nachrichten, nachrichten), vollstaendig: true }
        : c,
    );
  } catch (e) {
    meldeFehler(e);
  }
}

/** The conversations that were shown before, as they were then: going back to one shows it at once. */
const fruehere = new Map<number, Chat>();

export function waehle(gespraech: number): void {
  const bisher = chat.lies();
  if (bisher.gespraech !== gespraech) {
    merkeSeite("assistent.gespraech", gespraech);
    fruehere.set(bisher.gespraech, {
      ...bisher,
      nachrichten: bisher.nachrichten.slice(-JE_STAND),
      vollstaendig: bisher.vollstaendig && bisher.nachrichten.length <= JE_STAND,
      unterwegs: null,
      fehler: null,
    });
    chat.setze(fruehere.get(gespraech) ?? leer(gespraech));
  }
  eingabeRuf.setze((n) => n + 1);
  void lade();
}

const RUHE = 200;
const NACH_FEHLER = 2000;

/** Asks when something is new, a few times a second at most, and not at all while nobody can see it. */
export function starteTakt(): () => void {
  let uhr: ReturnType<typeof setTimeout> | undefined;
  const frage = () => {
    if (document.hidden || uhr !== undefined) return;
    const spaeter = async () => {
      uhr = undefined;
      if (!laufend) await lade();
      if (laufend || chat.lies().fehler)
        uhr ??= setTimeout(() => void spaeter(), laufend ? RUHE : NACH_FEHLER);
    };
    uhr = setTimeout(() => void spaeter(), Math.max(0, zuletzt + RUHE - performance.now()));
  };
  const endeNeues = beiNeuem("mitarbeiter", frage);
  frage();
  document.addEventListener("visibilitychange", frage);
  const endeOffen = offen.horche(frage);
  return () => {
    endeNeues();
    clearTimeout(uhr);
    document.removeEventListener("visibilitychange", frage);
    endeOffen();
  };
}

// ---- what the user does

async function melden(tu: () => Promise<unknown>): Promise<boolean> {
  try {
    await tu();
    return true;
  } catch (e) {
    meldeFehler(e);
    return false;
  } finally {
    await lade();
  }
}

const bytes = (text: string) => new TextEncoder().encode(text).length;

export function zuLang(text: string): boolean {
  return bytes(text) > LAENGSTE_NACHRICHT;
}

/** Without the end of a subject that would make the reference too long. */
export function kontextAus({ id, konto, betreff }: Mailbezug): Record<string, string> {
  const kontext = { art: "mail", kennung: id, konto, betreff };
  while (kontext.betreff && bytes(JSON.stringify(kontext)) > LAENGSTER_BEZUG)
    kontext.betreff = kontext.betreff.slice(0, Math.floor(kontext.betreff.length / 2));
  return kontext;
}

/** Approvals whose cards have stood still before the user for long enough to be read. */
export const ruhende = new Set<number>();

/**
 * How far the user has read, for a typed "ja": not as far as a card that has only just come, whatever was said
 * below it.
 */
function gesehenBis({ nachrichten, stand }: Chat): number {
  const karte = nachrichten.findLast((n) => n.rolle === "freigabe");
  const id = karte && liesFreigabe(karte.text)?.id;
  const istNeu = stand?.aktionen.some((a) => a.id === id && a.status === "freigabe" && !ruhende.has(id));
  return juengste(karte && istNeu ? nachrichten.filter((n) => n.id < karte.id) : nachrichten);
}

let davor: Promise<unknown> = Promise.resolve();

/**
 * Sends exactly this text, after all earlier ones. False when the program did not take it. `vorgeschlagen`: the
 * assistant's words, which approve nothing. `mitFremdem`: something was pasted into it. `gesehen`: how far the user has
 * read, or null for a card's own button.
 */
export function sende(
  text: string,
  mail: Mailbezug | null = null,
  { vorgeschlagen = false, mitFremdem = false, gesehen = gesehenBis(chat.lies()) as number | null } = {},
): Promise<boolean> {
  const { gespraech, nachrichten } = chat.lies();
  // What is made without naming a mailbox belongs to this one, as if he had made it by hand, unless others read
  // there.
  const postfach = mail?.konto ?? arbeitskonto();
  chat.setze((c) => ({ ...c, unterwegs: text }));
  // The button that sent it may go with this.
  eingabeRuf.setze((n) => n + 1);
  const gesendet = melden(async () => {
    await davor;
    // The page may not have heard of a new conversation's state yet.
    const vorher = nachrichten.length ? null : await befehle.agent_stand({ gespraech }).catch(() => null);
    const titel = vorher?.gespraeche.find((g) => g.id === gespraech)?.titel;
    const kontext = mail && kontextAus(mail);
    await befehle.agent_senden({
      ...{ text, gespraech, kontext, gesehen, vorgeschlagen, postfach },
      eingefuegt: mitFremdem,
    });
    // A conversation is called after its first question until the user names it.
    if (titel === NEUER_TITEL && !vorher?.nachrichten.length)
      await befehle
        .agent_gespraech_aendern({ id: gespraech, titel: titelAus(text), archiviert: false })
        .catch(() => undefined);
  });
  davor = gesendet;
  return gesendet.finally(() => chat.setze((c) => (c.unterwegs === text ? { ...c, unterwegs: null } : c)));
}

/** A click on a sentence that an answer offers. */
export const sendeVorschlag = (satz: string) => sende(satz, null, { vorgeschlagen: true });

/** Sends what is written. It comes back into the input when the program refuses it. */
export async function sendeEntwurf(): Promise<void> {
  const { gespraech } = chat.lies();
  const text = entwuerfe.lies()[gespraech] ?? "";
  if (!text.trim() || zuLang(text)) return;
  const mail = bezug.lies();
  const mitFremdem = eingefuegt.lies()[gespraech] ?? false;
  // They are kept until the program has taken them.
  entwuerfe.setze(({ [gespraech]: _, ...andere }) => andere);
  eingefuegt.setze(({ [gespraech]: _, ...andere }) => andere);
  if (await sende(text, mail, { mitFremdem })) {
    bezug.setze((b) => (b === mail ? null : b));
    void merke(EINGEFUEGT, eingefuegt.lies());
    void merke(ENTWUERFE, entwuerfe.lies());
  } else {
    if (mitFremdem) eingefuegt.setze((e) => ({ ...e, [gespraech]: true }));
    const neuer = entwuerfe.lies()[gespraech];
    schreibe(gespraech, neuer ? `${text}\n${neuer}` : text);
  }
}

export function titelAus(text: string): string {
  const zeile = text.trim().split("\n")[0]!.replace(/\s+/g, " ");
  if (zeile.length <= 60) return zeile;
  return `${zeile.slice(0, 60).replace(/\s+\S*$|[\uD800-\uDBFF]$/, "")} …`;
}

export function stoppe(): Promise<boolean> {
  const { gespraech } = chat.lies();
  return melden(() => befehle.agent_abbrechen({ gespraech }));
}

export async function neuesGespraech(): Promise<void> {
  const { gespraech, stand, nachrichten } = chat.lies();
  const hier = stand?.gespraeche.find((g) => g.id === gespraech);
  // An empty one is new enough.
  if (hier?.titel === NEUER_TITEL && !nachrichten.length && !hier.archiviert) return waehle(gespraech);
  try {
    waehle(await befehle.agent_gespraech_neu({ titel: NEUER_TITEL }));
  } catch (e) {
    meldeFehler(e);
  }
}

/** Only of open ones: naming an archived one would archive it again and stop its work once more. */
export async function benenne(id: number, titel: string): Promise<void> {
  await befehle.agent_gespraech_aendern({ id, titel, archiviert: false });
  await lade();
}

export async function archiviere(g: Gespraech, archiviert: boolean): Promise<void> {
  await melden(() => befehle.agent_gespraech_aendern({ id: g.id, titel: g.titel, archiviert }));
  if (g.id === chat.lies().gespraech) eingabeRuf.setze((n) => n + 1);
}
