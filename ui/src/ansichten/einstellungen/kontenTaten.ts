import { befehle } from "../../befehle";
import { mehrzahl } from "../../grund/text";
import { frage } from "../../teile/Dialog";
import type { Verlust } from "../../typen";
import { ladeAlleOrdner, ladeKonten, postfaecher } from "../../zustand/postfach";

/** What exists on this machine only and goes with the account; null when nothing does. */
function verlusttext(v: Verlust): string | null {
  const nurHier = [
    v.notizenNurHier > 0 && mehrzahl(v.notizenNurHier, "Notiz", "Notizen"),
    v.aufgabenNurHier > 0 && mehrzahl(v.aufgabenNurHier, "Aufgabe", "Aufgaben"),
    v.ungesendet > 0 && mehrzahl(v.ungesendet, "ungesendete Nachricht", "ungesendete Nachrichten"),
  ].filter((teil) => teil !== false);
  if (!nurHier.length) return null;
  return `Nur auf diesem Rechner, also danach verloren: ${new Intl.ListFormat("de").format(nurHier)} von ${v.konto}.`;
}

async function bestaetige(
  titel: string,
  ja: string,
  betrifft: (v: Verlust) => boolean,
  dazu: readonly string[] = [],
): Promise<boolean> {
  const verluste = (await befehle.trennen_verlust()).filter(betrifft).map(verlusttext).filter(Boolean);
  const antwort = await frage({
    titel,
    text: ["Die Nachrichten beim Anbieter bleiben, wie sie sind.", ...dazu, ...verluste].join("\n"),
    ja,
    gefahr: true,
  });
  return antwort === "ja";
}

async function ladeNeu(): Promise<void> {
  await ladeKonten();
  await ladeAlleOrdner();
}

export async function entferneKonto(adresse: string): Promise<void> {
  const betrifft = (v: Verlust) => v.konto === adresse || v.haupt === adresse;
  const geteilte = (postfaecher.lies().konten ?? []).filter((k) => k.haupt === adresse).map((k) => k.adresse);
  const dazu = geteilte.length ? [`Auch entfernt: ${new Intl.ListFormat("de").format(geteilte)}.`] : [];
  if (!(await bestaetige(`${adresse} entfernen?`, "Postfach entfernen", betrifft, dazu))) return;
  try {
    await befehle.konto_entfernen({ adresse });
  } finally {
    await ladeNeu();
  }
}

export async function entferneAlle(): Promise<void> {
  if (!(await bestaetige("Alle Postfächer entfernen?", "Alle entfernen", () => true))) return;
  try {
    await befehle.konto_trennen();
  } finally {
    await ladeNeu();
  }
}
