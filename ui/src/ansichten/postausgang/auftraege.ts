import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import type { Ausgangsauftrag } from "../../typen";

interface Postausgang {
  /** Undefined until the first answer. */
  auftraege?: readonly Ausgangsauftrag[];
  fehler: string | null;
}

export const postausgang = speicher<Postausgang>({ fehler: null });

let lauf = 0;

export async function ladePostausgang(): Promise<void> {
  const meiner = ++lauf;
  try {
    const auftraege = await befehle.postausgang();
    if (meiner === lauf) postausgang.setze({ auftraege, fehler: null });
  } catch (e) {
    if (meiner === lauf) postausgang.setze((p) => ({ ...p, fehler: fehlertext(e) }));
  }
}
