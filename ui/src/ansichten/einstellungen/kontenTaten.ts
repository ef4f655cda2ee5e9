import { grundVon } from "../../aufruf";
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

async function ladeNeu(): Promise<void> {
  await ladeKonten();
  await ladeAlleOrdner();
}

interface Abschied {
  titel: string;
  ja: string;
  betrifft: (v: Verlust) => boolean;
  dazu?: readonly string[];
  /** Gets what the user has agreed to lose. */
  tu: (verlust: Verlust[]) => Promise<null>;
}

/** Asks anew when more would be lost by now: meanwhile a letter may have been sent from another window. */
async function verabschiede(abschied: () => Abschied): Promise<void> {
  for (let nochmal = true; nochmal;) {
    nochmal = false;
    const { titel, ja, betrifft, dazu = [], tu } = abschied();
    const verlust = (await befehle.trennen_verlust()).filter(betrifft);
    const antwort = await frage({
      titel,
      text: [
        "Die Nachrichten beim Anbieter bleiben, wie sie sind.",
        ...dazu,
        ...verlust.map(verlusttext).filter(Boolean),
      ].join("\n"),
      ja,
      gefahr: true,
    });
    if (antwort !== "ja") return;
    try {
      await tu(verlust);
    } catch (e) {
      if (grundVon(e) !== "veraltet") throw e;
      nochmal = true;
    } finally {
      await ladeNeu();
    }
  }
}

export const entferneKonto = (adresse: string): Promise<void> =>
  verabschiede(() => {
    const konten = postfaecher.lies().konten ?? [];
    const geteilte = konten.filter((k) => k.haupt === adresse).map((k) => k.adresse);
    return {
      titel: `${adresse} entfernen?`,
      ja: "Postfach entfernen",
      betrifft: (v) => v.konto === adresse || v.haupt === adresse,
      dazu: geteilte.length ? [`Auch entfernt: ${new Intl.ListFormat("de").format(geteilte)}.`] : [],
      tu: (verlust) => befehle.konto_entfernen({ adresse, verlust }),
    };
  });

export const entferneAlle = (): Promise<void> =>
  verabschiede(() => ({
    titel: "Alle Postfächer entfernen?",
    ja: "Alle entfernen",
    betrifft: () => true,
    tu: (verlust) => befehle.konto_trennen({ verlust }),
  }));
