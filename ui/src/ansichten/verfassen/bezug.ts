// The message that a letter answers, forwards or continues, and what the letter means for it.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import type { Antwortart, Entwurf } from "../../typen";

export function bezug(e: Entwurf): { id: string; konto: string } | null {
  return e.mailId ? { id: e.mailId, konto: e.mailKonto ?? e.konto } : null;
}

const VERMERK: Partial<Record<Entwurf["modus"], Antwortart>> = {
  antwort: "geantwortet",
  allen: "allen",
  weiterleiten: "weitergeleitet",
};

/** Answers what went wrong. That must not look like a failure of sending. */
export async function vermerke(e: Entwurf, weg: "senden" | "entwurf"): Promise<string | null> {
  const worauf = bezug(e);
  if (!worauf) return null;
  try {
    const art = VERMERK[e.modus];
    if (e.modus === "entwurf") await befehle.loeschen(worauf);
    else if (art && weg === "senden") await befehle.beantwortet({ ...worauf, art });
    return null;
  } catch (grund) {
    return fehlertext(grund);
  }
}

/** For a letter that was sent just before the program was killed: its draft would look unsent, and go out again. */
export async function vermerkeNach(e: Entwurf): Promise<void> {
  const worauf = bezug(e);
  if (worauf && e.modus === "entwurf") {
    const [n, ordner] = await Promise.all([
      befehle.message(worauf),
      befehle.folders({ konto: worauf.konto }),
    ]);
    // It may have been deleted before.
    if (ordner.find((o) => o.id === n?.folder)?.role !== "drafts") return;
  }
  await vermerke(e, "senden");
}
