// The message that this window shows in full.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { erstDasBild } from "../../grund/bild";
import { behalte, speicher } from "../../grund/speicher";
import type { Nachrichtansicht } from "../../typen";
import { findeOrdner } from "../../zustand/postfach";
import { aenderungsstand } from "../../zustand/takte";
import { offen } from "./stand";

interface Detail {
  id: string;
  /** Under which it was opened: it gets another id when it is filed, and nobody shall see that. */
  zuerst?: string;
  konto: string;
  /** Null: the program does not have the message any more. */
  wert?: Nachrichtansicht | null;
  fehler: string | null;
  /** Another message was chosen and is on its way; this one only keeps the pane from flashing. */
  veraltet?: boolean;
}

const HOECHSTENS_VERALTET = 300;

export const detail = speicher<Detail>({ id: "", konto: "", fehler: null });

let lauf = 0;
let aenderungen = 0;
const stand = () => aenderungen + aenderungsstand();
let nachgeladen = false;

/** Answers the message when it is the one that is shown now. */
async function lade(id: string, konto: string): Promise<Nachrichtansicht | null> {
  const meiner = ++lauf;
  const davor = stand();
  try {
    const neu = await befehle.message({ id, konto });
    if (meiner !== lauf) return null;
    const wert = neu && behalte(detail.lies().wert ?? undefined, neu);
    // It has another id when it was filed meanwhile.
    detail.setze((d) => ({
      id: wert?.id ?? id,
      zuerst: d.id === id ? (d.zuerst ?? id) : id,
      konto,
      wert,
      fehler: null,
    }));
    // What has come in between may not be in it.
    return davor === stand() ? wert : await lade(id, konto);
  } catch (e) {
    if (meiner === lauf)
      detail.setze((d) => ({ id, konto, wert: d.id === id ? d.wert : undefined, fehler: fehlertext(e) }));
    return null;
  }
}

/**
 * The server gives a message another id when it files it. The open one stays open: what is answered goes with the new
 * rows in one step, for keys that come between them would find no message chosen and take this one for the next.
 */
export async function folgeDerOffenen(
  zeilen: readonly { id: string; konto?: string }[],
  konto?: string,
): Promise<(() => void) | null> {
  const o = offen.lies();
  const hier = o ? zeilen.filter((z) => (z.konto ?? konto) === o.konto) : [];
  if (!o || !hier.length || hier.some((z) => z.id === o.id)) return null;
  const namen = new Set(await befehle.message_kennungen(o).catch(() => []));
  const id = hier.find((z) => namen.has(z.id))?.id;
  if (!id) return null;
  return () => {
    if (offen.lies() !== o) return;
    const d = detail.lies();
    const zeigtSie = [d.id, d.zuerst].includes(o.id) || d.id === id;
    if (zeigtSie && d.konto === o.konto && d.wert)
      detail.setze({ ...d, id, zuerst: d.zuerst ?? o.id, wert: { ...d.wert, id } });
    offen.setze({ id, konto: o.konto });
  };
}

/** Messages that will probably be opened next, by account and id: they can be shown at once. */
const bereite = new Map<string, Nachrichtansicht>();
const HOECHSTENS_BEREIT = 2;

/** Something is being done to a message, or has just been: what was read before is no longer so. */
export function merkeAenderung(): void {
  aenderungen++;
  bereite.clear();
}

/** Reads a message before it is opened. */
export async function halteBereit(id: string, konto: string): Promise<void> {
  const name = `${konto}/${id}`;
  if (detail.lies().id === id || bereite.has(name)) return;
  const wert = await befehle.message({ id, konto }).catch(() => null);
  if (!wert) return;
  bereite.set(name, wert);
  if (bereite.size > HOECHSTENS_BEREIT) bereite.delete(bereite.keys().next().value!);
}

/** Shows a message; `liestEs` gets its present id when opening it counts as reading it. */
export async function oeffneDetail(
  id: string,
  konto: string,
  liestEs?: (heute: string) => void,
): Promise<void> {
  const d = detail.lies();
  nachgeladen = false;
  const bereit = bereite.get(`${konto}/${id}`);
  bereite.delete(`${konto}/${id}`);
  if ((d.id !== id || d.konto !== konto) && bereit) {
    void erstDasBild();
    detail.setze({ id: bereit.id, zuerst: id, konto, wert: bereit, fehler: null });
  } else if (d.id !== id || d.konto !== konto) {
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

function unvollstaendig(n: Nachrichtansicht): boolean {
  return (
    /\bcid:/i.test(n.html ?? "") ||
    (n.hasAttachments && !n.anhaenge.length) ||
    (n.anlass?.art === "termin" && n.anlass.einladung === null)
  );
}

/**
 * The program fetches an incomplete message again by itself and then reports a change.
 * Each reading can start another fetch, so this reloads a message once only.
 * A draft may have been written on or sent since, and whoever goes on with it must not see the old one; and what was
 * deleted may be gone for good. `folge` hears of the newest version, or null when there is none any more.
 * `verpasst`: it wasn't shown for a while, and anything may have become of it.
 */
export async function ladeDetailNach(
  folge?: (neu: { id: string; konto: string } | null) => void,
  verpasst = false,
): Promise<void> {
  const { id, konto, wert, veraltet } = detail.lies();
  // What was gone may be known again: its mailbox has moved to another server and was being read.
  if (wert === undefined || veraltet || !(wert || verpasst)) return;
  const rolle = wert && findeOrdner(konto, wert.folder)?.role;
  // A folder below an emptied one has gone with it.
  const fluechtig = !rolle || ["drafts", "trash", "junk"].includes(rolle);
  if (wert && !verpasst && (unvollstaendig(wert) ? nachgeladen && rolle !== "drafts" : !fluechtig)) return;
  nachgeladen = true;
  const meiner = lauf + 1;
  await lade(id, konto);
  const da = detail.lies();
  if (meiner !== lauf || !fluechtig || da.fehler) return;
  if (!da.wert) folge?.(null);
  else if (da.id !== id) folge?.({ id: da.id, konto });
}
