// The message that this window shows in full.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import type { NachrichtVoll } from "../../typen";

interface Detail {
  id: string;
  konto: string;
  /** Null: the program does not have the message any more. */
  wert?: NachrichtVoll | null;
  fehler: string | null;
  /** Another message was chosen and is on its way; this one only keeps the pane from flashing. */
  veraltet?: boolean;
}

const HOECHSTENS_VERALTET = 300;

export const detail = speicher<Detail>({ id: "", konto: "", fehler: null });

let lauf = 0;
let nachgeladen = false;

/** Answers the message when it is the one that is shown now. */
async function lade(id: string, konto: string): Promise<NachrichtVoll | null> {
  const meiner = ++lauf;
  try {
    const wert = await befehle.message({ id, konto });
    if (meiner !== lauf) return null;
    // It has another id when it was filed meanwhile.
    detail.setze({ id: wert?.id ?? id, konto, wert, fehler: null });
    return wert;
  } catch (e) {
    if (meiner === lauf)
      detail.setze((d) => ({ id, konto, wert: d.id === id ? d.wert : undefined, fehler: fehlertext(e) }));
    return null;
  }
}

/** Shows a message; `liestEs` gets its present id when opening it counts as reading it. */
export async function oeffneDetail(
  id: string,
  konto: string,
  liestEs?: (heute: string) => void,
): Promise<void> {
  const d = detail.lies();
  nachgeladen = false;
  if (d.id !== id || d.konto !== konto) {
    detail.setze(d.wert ? { ...d, veraltet: true } : { id, konto, fehler: null });
    const meiner = lauf + 1;
    setTimeout(() => {
      if (meiner === lauf && detail.lies().veraltet) detail.setze({ id, konto, fehler: null });
    }, HOECHSTENS_VERALTET);
  }
  const n = await lade(id, konto);
  if (!liestEs || !n || n.isRead) return;
  if (await befehle.klick_liest().catch(() => false)) liestEs(n.id);
}

function unvollstaendig(n: NachrichtVoll): boolean {
  return (
    /\bcid:/i.test(n.html ?? "") ||
    (n.hasAttachments && !n.anhaenge.length) ||
    (n.anlass?.art === "termin" && n.anlass.einladung === null)
  );
}

/**
 * The program fetches an incomplete message again by itself and then reports a change.
 * Each reading can start another fetch, so this reloads a message once only.
 */
export function ladeDetailNach(): void {
  const { id, konto, wert, veraltet } = detail.lies();
  if (!wert || veraltet || nachgeladen || !unvollstaendig(wert)) return;
  nachgeladen = true;
  void lade(id, konto);
}
