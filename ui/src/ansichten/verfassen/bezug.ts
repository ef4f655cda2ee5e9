// The message that a letter answers, forwards or continues, and what the letter means for it.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import type { Antwortart, Entwurf, Sendung } from "../../typen";

export function bezug(e: Entwurf): { id: string; konto: string } | null {
  return e.mailId ? { id: e.mailId, konto: e.mailKonto ?? e.konto } : null;
}

/** What an answer refers to in its headers, so that other programs keep the conversation together. */
export function antwortAuf(e: Entwurf): Sendung["antwortAuf"] {
  return e.modus === "antwort" || e.modus === "allen" ? bezug(e) : null;
}

const VERMERK: Partial<Record<Entwurf["modus"], Antwortart>> = {
  antwort: "geantwortet",
  allen: "allen",
  weiterleiten: "weitergeleitet",
  entwurf: "geantwortet",
};

/** Notes with a message that it was answered. Answers what went wrong: that must not look like a failure of sending. */
export async function vermerke(e: Entwurf, brief: string, weg: "senden" | "entwurf"): Promise<string | null> {
  const worauf = e.modus === "entwurf" ? e.beantwortet : bezug(e);
  const art = VERMERK[e.modus];
  if (!worauf || !art || weg !== "senden") return null;
  try {
    await befehle.beantwortet({ ...worauf, art, brief });
    return null;
  } catch (grund) {
    return fehlertext(grund);
  }
}

/** What the program calls this version of the letter. A letter goes out once, and is saved as often as one likes. */
export const fassungsname = (token: string, { gespeichert }: Entwurf) =>
  gespeichert ? `${token}/${gespeichert.id}` : token;

/** The draft whose place the letter takes. */
export function vorgaenger(e: Entwurf): Sendung["ersetzt"] {
  if (e.gespeichert) return e.gespeichert;
  if (e.vorbereitet)
    return { id: e.vorbereitet.id, konto: e.vorbereitet.konto, fassung: e.vorbereitet.fassung };
  const worauf = e.modus === "entwurf" ? bezug(e) : null;
  return worauf && { ...worauf, fassung: e.mailFassung ?? "" };
}

/** What another device has done to the continued draft since it was opened, as a sentence; null when nothing. */
export async function anderswo(e: Entwurf): Promise<string | null> {
  const da = vorgaenger(e);
  if (!da) return null;
  try {
    const { geaendert } = await befehle.entwurf_oeffnen({
      id: da.id,
      konto: da.konto,
      ohneText: true,
      gesehen: da.fassung,
    });
    if (!geaendert) return null;
    return "Der Entwurf wurde inzwischen auch woanders geändert. Die andere Fassung steht weiter bei den Entwürfen.";
  } catch (grund) {
    return fehlertext(grund);
  }
}
