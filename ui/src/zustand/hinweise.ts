import type { Grund, Klage } from "../../programm";
import { setzeBeiAbgemeldet } from "../aufruf";
import { erklaere, ohneBestandteile, vergeht, VORUEBERGEHEND } from "../grund/gruende";
import { speicher } from "../grund/speicher";
import { postfaecher } from "./postfach";

export interface Hinweistat {
  text: string;
  tu: () => unknown;
}

export interface Hinweis {
  /** Where it comes from: each source has one notice at a time. */
  quelle: string;
  text: string;
  taten: readonly Hinweistat[];
  /** What only some want to read, behind a button. */
  einzelheiten?: string;
  symbol?: string;
  /** What it says of a mailbox. Those that share it stand in one line. */
  von?: { konto: string; satz: (konten: string) => string };
  /** What it is about, where its text counts something: closed, it stays away while it only counts on. */
  worum?: string;
  /** Closed by the user; the same text stays away until it changes. */
  zu: boolean;
}

/** The notices below the top bar of the main window. */
export const hinweise = speicher<readonly Hinweis[]>([]);

export function hebeHinweisAuf(quelle: string): void {
  hinweise.setze((alle) =>
    alle.some((h) => h.quelle === quelle) ? alle.filter((h) => h.quelle !== quelle) : alle,
  );
}

export function zeigeHinweis(neu: Omit<Hinweis, "zu">): void {
  hinweise.setze((alle) => {
    const alt = alle.find((h) => h.quelle === neu.quelle);
    if (alt?.text === neu.text) return alle;
    if (alt?.worum && alt.worum === neu.worum)
      return alle.map((h) => (h === alt ? { ...neu, zu: alt.zu } : h));
    return [...alle.filter((h) => h !== alt), { ...neu, zu: false }];
  });
}

export function hinweisAus(quelle: string, text: string | null, ...taten: Hinweistat[]): void {
  if (text) zeigeHinweis({ quelle, text, taten });
  else hebeHinweisAuf(quelle);
}

/** What the program itself says: a line for each matter. Each can be closed alone. */
export function hinweiseDesProgramms(text: string | null): void {
  const zeilen = new Set(text?.split("\n").filter((z) => z.trim()));
  const quelle = (zeile: string) => `programm:${zeile}`;
  const gueltig = new Set([...zeilen].map(quelle));
  for (const h of hinweise.lies())
    if (h.quelle.startsWith(quelle("")) && !gueltig.has(h.quelle)) hebeHinweisAuf(h.quelle);
  for (const zeile of zeilen) hinweisAus(quelle(zeile), zeile);
}

/** Of each kind of VORUEBERGEHEND. */
const LAGEN: readonly ((konto: string) => string)[] = [
  (konto) => `Keine Verbindung zu ${konto}.`,
  (konto) =>
    `Der Server von ${konto} kann nicht nachweisen, wer er ist. Vielleicht antwortet die Anmeldeseite eines WLANs.`,
  (konto) => `Der Server von ${konto} ist gestört.`,
];

/** A mailbox out of reach is one calm line, however many requests have failed. No complaints: it answers again. */
function meldeVerbindung(konto: string, klagen: readonly Klage[]): void {
  const quelle = `netz:${konto}`;
  const lage =
    LAGEN[
      VORUEBERGEHEND.findIndex((gruende: readonly Grund[]) => klagen.some((k) => gruende.includes(k.grund)))
    ];
  if (!lage) return hebeHinweisAuf(quelle);
  const satz = (konten: string) => `${lage(konten)} Nachrichten und Änderungen daran gehen später hinaus.`;
  zeigeHinweis({
    quelle,
    text: satz(konto),
    von: { konto, satz },
    taten: [],
    einzelheiten: klagen.map((k) => k.text).join("\n"),
    symbol: "cloud-slash",
  });
}

/** The open notices as they are shown: without a network one line for all mailboxes. */
export function hinweiszeilen(alle: readonly Hinweis[]): Hinweis[][] {
  const zeilen = new Map<string, Hinweis[]>();
  for (const h of alle) {
    if (h.zu) continue;
    const was = h.von?.satz("") ?? h.quelle;
    zeilen.set(was, [...(zeilen.get(was) ?? []), h]);
  }
  return [...zeilen.values()];
}

/** The mailboxes that are out of reach. */
export function ohneVerbindung(): string[] {
  return hinweise.lies().flatMap((h) => (h.quelle.startsWith("netz:") ? [h.quelle.slice(5)] : []));
}

/** The accounts that have to sign in again. Only the user can do that, and nothing else helps. */
export const abgemeldet = speicher<ReadonlySet<string>>(new Set());

/** What the notice of such an account offers. */
let neuAnmelden: (konto: string) => unknown = () => undefined;
export function setzeNeuAnmelden(tu: typeof neuAnmelden): void {
  neuAnmelden = tu;
}

/** What the notice of a shared mailbox offers that is no longer shared. */
let entfernen: (konto: string) => unknown = () => undefined;
export function setzeEntfernen(tu: typeof entfernen): void {
  entfernen = tu;
}

const istGeteilt = (konto: string) =>
  postfaecher.lies().konten?.some((k) => k.adresse === konto && k.geteilt) ?? false;
const istVerwehrt = ({ grund }: Klage) => grund === "verboten" || grund === "weg";
const istAbgemeldet = ({ grund }: Klage) => grund === "anmeldung";
/** Nothing can be fetched then, and each part of the mailbox complains of it. */
const istGesperrt = ({ grund }: Klage) => grund === "schluessel_gesperrt";

/** It is the computer's: one line, whatever mailboxes wait for it. */
function meldeSchluesselbund(konto: string, klage: Klage | undefined, taten: readonly Hinweistat[]): void {
  const quelle = `schluessel:${konto}`;
  if (!klage) return hebeHinweisAuf(quelle);
  const text = erklaere(klage).satz;
  zeigeHinweis({ quelle, text, von: { konto, satz: () => text }, taten });
}

function meldeAnmeldung(konto: string, noetig: boolean): void {
  // A shared mailbox is opened by its owner's account, which says so itself.
  if (istGeteilt(konto)) return;
  const quelle = `anmeldung:${konto}`;
  if (noetig !== abgemeldet.lies().has(konto))
    abgemeldet.setze((alle) => new Set(noetig ? [...alle, konto] : [...alle].filter((k) => k !== konto)));
  if (!noetig) return hebeHinweisAuf(quelle);
  zeigeHinweis({
    quelle,
    text: `Die Anmeldung von ${konto} gilt nicht mehr.`,
    taten: [{ text: "Neu anmelden", tu: () => neuAnmelden(konto) }],
    symbol: "key",
  });
}

// Whoever has something refused for it needn't wait for the next sync to sign in again.
setzeBeiAbgemeldet((konto) => {
  const postfach = postfaecher.lies().konten?.find((k) => k.adresse === konto);
  meldeAnmeldung(postfach?.haupt ?? konto, true);
});

/** The user has just signed in again; the next sync needs a while to find that out. */
export const angemeldet = (konto: string) => meldeAnmeldung(konto, false);

const BEREICHE = ["post", "zubehoer"] as const;
const gemeldet = new Set<string>();

// Of a mailbox that was removed there is nothing to say any more.
postfaecher.horche(() => {
  const { konten } = postfaecher.lies();
  for (const konto of konten ? [...gemeldet] : [])
    if (!konten!.some((k) => k.adresse === konto)) {
      for (const bereich of BEREICHE) meldeAbgleich(bereich, konto, []);
      gemeldet.delete(konto);
    }
});

/** What went wrong in fetching a part of a mailbox. Without complaints it went well. */
export function meldeAbgleich(
  bereich: (typeof BEREICHE)[number],
  konto: string,
  klagen: readonly Klage[],
  ...taten: Hinweistat[]
): void {
  if (konto && klagen.length) gemeldet.add(konto);
  // Somebody else decides what of a shared mailbox is open. Without its mail it is of no use any more.
  const verwehrt = istGeteilt(konto) ? klagen.filter(istVerwehrt) : [];
  if (bereich === "post" && !klagen.some(vergeht))
    hinweisAus(
      `zugriff:${konto}`,
      verwehrt.length ? `Das Postfach ${konto} ist nicht mehr für dich freigegeben.` : null,
      { text: "Entfernen", tu: () => entfernen(konto) },
    );
  const andere = klagen.filter(
    (k) => !vergeht(k) && !istAbgemeldet(k) && !istGesperrt(k) && !verwehrt.includes(k),
  );
  meldeVerbindung(konto, klagen.filter(vergeht));
  const noetig = klagen.some(istAbgemeldet);
  // Without a connection nobody knows.
  if (noetig || !klagen.some(vergeht)) meldeAnmeldung(konto, noetig);
  meldeSchluesselbund(konto, klagen.find(istGesperrt), taten);
  hinweisAus(
    `${bereich}:${konto}`,
    andere.map((k) => `${konto}: ${ohneBestandteile(k.text)}`).join("\n") || null,
    ...taten,
  );
}

export function schliesseHinweis(quelle: string): void {
  hinweise.setze((alle) => alle.map((h) => (h.quelle === quelle ? { ...h, zu: true } : h)));
}
