import { speicher } from "../grund/speicher";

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

function setze(neu: Omit<Hinweis, "zu">): void {
  hinweise.setze((alle) => {
    const alt = alle.find((h) => h.quelle === neu.quelle);
    if (alt?.text === neu.text) return alle;
    return [...alle.filter((h) => h !== alt), { ...neu, zu: false }];
  });
}

export function hinweisAus(quelle: string, text: string | null, ...taten: Hinweistat[]): void {
  if (text) setze({ quelle, text, taten });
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

const OHNE_NETZ =
  /keine Verbindung zustande|Verbindung ist abgebrochen|Servername ist unbekannt|Sekunden nicht geantwortet|Zeitüberschreitung/;

/** A mailbox out of reach is one calm line, however many requests have failed. Null: it answers again. */
function meldeVerbindung(konto: string, klagen: string | null): void {
  const quelle = `netz:${konto}`;
  if (!klagen) return hebeHinweisAuf(quelle);
  setze({
    quelle,
    text: `Keine Verbindung zu ${konto}. Änderungen gehen später hinaus.`,
    taten: [],
    einzelheiten: klagen,
    symbol: "cloud-slash",
  });
}

/** What went wrong in fetching a part of a mailbox. Without complaints it went well. */
export function meldeAbgleich(
  bereich: string,
  konto: string,
  klagen: readonly string[],
  ...taten: Hinweistat[]
): void {
  const netz = klagen.filter((k) => OHNE_NETZ.test(k));
  const andere = klagen.filter((k) => !OHNE_NETZ.test(k));
  meldeVerbindung(konto, netz.join("\n") || null);
  hinweisAus(`${bereich}:${konto}`, andere.map((k) => `${konto}: ${k}`).join("\n") || null, ...taten);
}

export function schliesseHinweis(quelle: string): void {
  hinweise.setze((alle) => alle.map((h) => (h.quelle === quelle ? { ...h, zu: true } : h)));
}
