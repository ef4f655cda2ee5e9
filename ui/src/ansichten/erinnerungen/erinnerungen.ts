// Appointments that are about to begin, as long as the user has not put them away.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { beiNeuem } from "../../neues";
import type { Erinnerung } from "../../typen";
import { postfaecher } from "../../zustand/postfach";

interface Faellige {
  liste: readonly Erinnerung[];
  /** The panel opens when the user asks for it: it would lie over what they are doing. */
  offen: boolean;
  fehler: string | null;
}

export const erinnerungen = speicher<Faellige>({ liste: [], offen: false, fehler: null });

const NACH_FEHLER = 15_000;
let lauf = 0;

async function frage(): Promise<void> {
  const meiner = ++lauf;
  try {
    const liste = await befehle.erinnerungen();
    if (meiner !== lauf) return;
    erinnerungen.setze((alt) => ({ liste, offen: alt.offen && liste.length > 0, fehler: null }));
  } catch (e) {
    if (meiner !== lauf) return;
    erinnerungen.setze((alt) => ({ ...alt, fehler: fehlertext(e) }));
    setTimeout(() => meiner === lauf && void frage(), NACH_FEHLER);
  }
}

export function zeigeErinnerungen(offen: boolean): void {
  erinnerungen.setze((alt) => ({ ...alt, offen }));
}

/** Asks now, when others become due, when their mailbox was removed, and when somebody comes back to the window. */
export function starteErinnerungen(): () => void {
  const ende = beiNeuem("erinnerungen", () => void frage());
  const konten = postfaecher.horche(() => {
    const da = postfaecher.lies().konten;
    const istFort = ({ konto }: Erinnerung) => !da?.some((k) => k.adresse === konto);
    if (da && erinnerungen.lies().liste.some(istFort)) void frage();
  });
  void frage();
  const sichtbar = () => {
    if (document.visibilityState === "visible") void frage();
  };
  document.addEventListener("visibilitychange", sichtbar);
  return () => {
    ende();
    konten();
    document.removeEventListener("visibilitychange", sichtbar);
  };
}

/** Puts a reminder away, for good or for some minutes. */
export async function quittiere(
  { konto, schluessel }: Erinnerung,
  schlummerMinuten: number | null,
): Promise<void> {
  try {
    await befehle.erinnerung_quittieren({ konto, schluessel, schlummerMinuten });
  } catch (e) {
    erinnerungen.setze((alt) => ({ ...alt, fehler: fehlertext(e) }));
    return;
  }
  lauf++; // An answer that is on its way still has it.
  erinnerungen.setze((alt) => {
    const liste = alt.liste.filter((e) => e.schluessel !== schluessel);
    return { liste, offen: alt.offen && liste.length > 0, fehler: null };
  });
}
