import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { oeffneLink, oeffneNachricht } from "../../teile/fenster";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Termin } from "../../typen";
import { zeige } from "../../zustand/weg";
import type { Bestand } from "../ablage/bestand";
import type { Eintrag } from "../ablage/fach";
import { oeffneKontakt } from "../kontakte/ausNachricht";
import { kontakte } from "../kontakte/kontakte";
import { oeffne as oeffneNotiz } from "../notizen/blatt";
import { notizen } from "../notizen/notizen";
import type { Karte } from "./bloecke";
import { gibPlatz } from "./gespraech";

/** The appointment whose card lies beside the answer. */
export const gezeigterTermin = speicher<{ termin: Termin; anker: DOMRect } | null>(null);

/** Results of the main mailbox do not always name it. */
async function hole<E extends Eintrag>(
  bestand: Bestand<E>,
  { kennung, konto }: Karte,
): Promise<E | undefined> {
  await bestand.lade();
  return Object.values(bestand.stand.lies().je ?? {})
    .flatMap((k) => k.eintraege)
    .find((e) => e.id === kennung && (!konto || e.konto === konto));
}

/** Opens the entry; false when it is no longer there. */
const WEGE: Record<Karte["art"], (k: Karte, anker: DOMRect) => Promise<boolean>> = {
  async mail({ kennung, konto }) {
    const da = await befehle.message({ id: kennung, konto });
    if (da) oeffneNachricht(kennung, konto, da.subject);
    return da !== null;
  },
  async termin({ kennung, konto }, anker) {
    const termin = await befehle.termin_holen({ id: kennung, konto });
    if (termin) gezeigterTermin.setze({ termin: { ...termin, konto: termin.konto || konto }, anker });
    return termin !== null;
  },
  async kontakt(k) {
    const kontakt = await hole(kontakte, k);
    if (!kontakt) return false;
    await oeffneKontakt(kontakt);
    gibPlatz();
    return true;
  },
  async notiz(k) {
    const notiz = await hole(notizen, k);
    if (!notiz) return false;
    notizen.fach.setze(null);
    notizen.suche("");
    oeffneNotiz(notiz);
    zeige("notizen");
    gibPlatz();
    return true;
  },
  async dokument({ url }) {
    if (url) oeffneLink(url);
    return url !== null;
  },
  anderes: () => Promise.resolve(true), // there is nothing to open, and its button is off
};

export async function oeffneKarte(k: Karte, anker: DOMRect): Promise<void> {
  try {
    if (!(await WEGE[k.art](k, anker))) melde(`„${k.titel}“ ist nicht mehr vorhanden.`, "fehler");
  } catch (e) {
    meldeFehler(e);
  }
}
