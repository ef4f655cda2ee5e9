import { fehlertext } from "../../aufruf";
import { speicher } from "../../grund/speicher";
import { tagesbeginn } from "../../grund/zeit";
import { leitung, type Leitung } from "../../leitung";
import type { Suchbereich, Suchergebnis, Treffer } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { folgeDerOffenen } from "./detail";
import { liste, offen, type Bezug } from "./stand";

export interface Suchfilter {
  /** Days, as UTC midnights. */
  von: number | null;
  bis: number | null;
  absender: string;
  nurAnhang: boolean;
  nurBetreff: boolean;
  nachDatum: boolean;
}

export const OHNE_FILTER: Suchfilter = {
  von: null,
  bis: null,
  absender: "",
  nurAnhang: false,
  nurBetreff: false,
  nachDatum: false,
};

interface Suche {
  text: string;
  bereich: Suchbereich;
  filter: Suchfilter;
  /** Hits take the place of the list while this is set. */
  ergebnis: Suchergebnis | null;
  fehler: string | null;
  laedt: boolean;
}

export const suche = speicher<Suche>({
  text: "",
  bereich: "postfach",
  filter: OHNE_FILTER,
  ergebnis: null,
  fehler: null,
  laedt: false,
});

/** The search that runs; a newer one ends it. */
let laufende: Leitung | null = null;
let uhr: ReturnType<typeof setTimeout> | undefined;

export function filtert(f: Suchfilter): boolean {
  return Object.entries(f).some(([name, wert]) => name !== "nachDatum" && Boolean(wert));
}

function lege(): void {
  laufende?.lege();
  laufende = null;
}

/** The hits give way to the folder. */
function zeigeOrdner(neu?: Partial<Suche>): void {
  lege();
  suche.setze((s) => ({ ...s, ...neu, ergebnis: null, fehler: null, laedt: false }));
}

export async function sucheJetzt(): Promise<void> {
  clearTimeout(uhr);
  const { text, bereich, filter } = suche.lies();
  if (!text.trim() && !filtert(filter)) {
    zeigeOrdner();
    return;
  }
  lege();
  let gezeigt: Promise<void> = Promise.resolve();
  const zeige = (ergebnis: Suchergebnis, laedt: boolean) =>
    (gezeigt = gezeigt.then(async () => {
      const folge = await folgeDerOffenen(ergebnis.treffer);
      if (meine !== laufende) return;
      suche.setze((s) => ({ ...s, ergebnis, fehler: null, laedt }));
      folge?.();
    }));
  // What holds the words comes first, what means the same may take a model seconds.
  const meine = leitung((bisher) => void zeige(JSON.parse(bisher) as Suchergebnis, true));
  laufende = meine;
  suche.setze((s) => ({ ...s, laedt: true }));
  const l = liste.lies();
  try {
    const ergebnis = await meine.befehle.suche({
      query: text,
      bereich,
      konto: bereich === "alles" ? null : (l?.konto ?? postfaecher.lies().aktuell),
      ordner: bereich === "ordner" ? l?.ordner : null,
      vonMs: tagesbeginn(filter.von),
      bisMs: tagesbeginn(filter.bis, 1),
      nurAnhang: filter.nurAnhang,
      vonAdresse: filter.absender.trim() || null,
      nurBetreff: filter.nurBetreff,
      nachDatum: filter.nachDatum,
    });
    await zeige(ergebnis, false);
  } catch (e) {
    await gezeigt; // what came before it would take the error away
    if (meine === laufende) suche.setze((s) => ({ ...s, fehler: fehlertext(e), laedt: false }));
  }
}

/** Keys that come closer together, as a repeated one, make one search after the first. */
const PAUSE = 40;
let letzteTaste = -Infinity;

/** Changes what is searched. Each change searches anew; that ends the search before it. */
export function aendereSuche(neu: Partial<Pick<Suche, "text" | "bereich" | "filter">>): void {
  suche.setze((s) => ({ ...s, ...neu }));
  clearTimeout(uhr);
  const allein = performance.now() - letzteTaste > PAUSE;
  letzteTaste = performance.now();
  uhr = setTimeout(() => void sucheJetzt(), allein ? 0 : PAUSE);
}

export function schliesseSuche(): void {
  clearTimeout(uhr);
  zeigeOrdner({ text: "", filter: OHNE_FILTER });
}

/** After a message has come back: the hits are searched anew, when there are any. */
export function frischeTrefferAuf(): void {
  if (suche.lies().ergebnis) void sucheJetzt();
}

function aendereErgebnis(wie: (treffer: Treffer[]) => Treffer[]): void {
  suche.setze((s) => {
    if (!s.ergebnis) return s;
    const treffer = wie(s.ergebnis.treffer);
    const gesamt = s.ergebnis.gesamt - s.ergebnis.treffer.length + treffer.length;
    return { ...s, ergebnis: { ...s.ergebnis, treffer, gesamt } };
  });
}

export function aendereTreffer({ id, konto }: Bezug, gelesen: boolean): void {
  aendereErgebnis((alle) => alle.map((t) => (t.id === id && t.konto === konto ? { ...t, gelesen } : t)));
}

/** Takes a message out of the hits. Answers them as they were, or null without a search. */
export function nimmTreffer({ id, konto }: Bezug): readonly Treffer[] | null {
  const vorher = suche.lies().ergebnis?.treffer ?? null;
  aendereErgebnis((alle) => alle.filter((t) => t.id !== id || t.konto !== konto));
  return vorher;
}

// Hits of a mailbox that was removed go with it, and so does the one that is being read.
postfaecher.horche(() => {
  const { konten } = postfaecher.lies();
  const { ergebnis } = suche.lies();
  if (!konten || !ergebnis) return;
  const bleibt = ({ konto }: { konto: string }) => konten.some((k) => k.adresse === konto);
  if (!ergebnis.treffer.every(bleibt)) aendereErgebnis((alle) => alle.filter(bleibt));
  const gelesen = offen.lies();
  if (gelesen && !bleibt(gelesen)) offen.setze(null);
});

/** Splits an excerpt at its marks. Odd entries are matches, and the first one stands where a short line shows it. */
export function treffstellen(ausschnitt: string): string[] {
  const [davor = "", ...rest] = ausschnitt
    .replace(/(?<!~)~~(?!~)/g, "") // around what is struck out
    .split(/[\u000e\u000f]/);
  const nah = rest.length ? davor.replace(/^.{8,}?(?=\s\S.{0,12}$)/su, "…") : davor;
  return [nah, ...rest];
}
