// What the user does to folders.

import type { Grenzen } from "../../../programm";
import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import { mehrzahl } from "../../grund/text";
import { frage } from "../../teile/Dialog";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Ordner } from "../../typen";
import { ladeOrdner, postfaecher } from "../../zustand/postfach";
import { ladeListe } from "../post/liste";
import { vergissGeleertes } from "../post/rueckgaengig";
import { liste } from "../post/stand";

export const favoritenreihe = speicher<readonly string[]>([]);

export async function ladeFavoritenreihe(): Promise<void> {
  // Without the order the favourites stand as the folders do.
  favoritenreihe.setze(await befehle.favoriten_reihe().catch(() => []));
}

/** Whether the open folder was chosen among the favourites: it is marked in one place only. */
export const ausFavoriten = speicher(false);

/** Accounts whose tree is folded. The program keeps it for the current account, the page for the others. */
export const eingeklappt = speicher<ReadonlySet<string>>(new Set());

export async function ladeEingeklappt(): Promise<void> {
  const { aktuell } = postfaecher.lies();
  if (aktuell && (await befehle.eingeklappt().catch(() => false))) {
    eingeklappt.setze((alle) => new Set(alle).add(aktuell));
  }
}

export function klappe(konto: string): void {
  const zu = !eingeklappt.lies().has(konto);
  eingeklappt.setze((alle) => {
    const neu = new Set(alle);
    if (zu) neu.add(konto);
    else neu.delete(konto);
    return neu;
  });
  if (konto === postfaecher.lies().aktuell) void befehle.set_eingeklappt({ ja: zu }).catch(() => undefined);
}

/** Folders whose subfolders are shown. */
export const aufgeklappt = speicher<ReadonlySet<string>>(new Set(liesSeite<string[]>("ansicht.ordner", [])));
aufgeklappt.horche(() => merkeSeite("ansicht.ordner", [...aufgeklappt.lies()]));

export function klappeOrdner(id: string, auf: boolean): void {
  aufgeklappt.setze((alle) => {
    if (alle.has(id) === auf) return alle;
    const neu = new Set(alle);
    if (auf) neu.add(id);
    else neu.delete(id);
    return neu;
  });
}

function setzeOrdner(konto: string, wie: (alt: Ordner[]) => Ordner[]): void {
  postfaecher.setze((p) => ({ ...p, ordner: { ...p.ordner, [konto]: wie(p.ordner[konto] ?? []) } }));
}

export async function setzeFavorit(o: Ordner, favorit: boolean): Promise<void> {
  const zeige = (an: boolean) =>
    setzeOrdner(o.konto, (alle) => alle.map((x) => (x.id === o.id ? { ...x, favorit: an } : x)));
  zeige(favorit);
  try {
    await befehle.folder_favorit({ folder: o.id, favorit, konto: o.konto });
  } catch (e) {
    zeige(!favorit);
    meldeFehler(e);
  }
}

const HOECHSTENS_FAVORITEN: Grenzen["favoriten"] = 200;

export async function ordneFavoriten(reihe: string[]): Promise<void> {
  const alt = favoritenreihe.lies();
  favoritenreihe.setze(reihe);
  try {
    await befehle.favoriten_reihe_setzen({ reihe: reihe.slice(0, HOECHSTENS_FAVORITEN) });
  } catch (e) {
    favoritenreihe.setze(alt);
    meldeFehler(e);
  }
}

/** Only the current account's folders have an order of their own. */
export async function ordneOrdner(konto: string, kennungen: string[]): Promise<void> {
  const alt = postfaecher.lies().ordner[konto] ?? [];
  const je = new Map(alt.map((o) => [o.id, o]));
  setzeOrdner(konto, () => kennungen.flatMap((id) => je.get(id) ?? []));
  try {
    await befehle.folder_reihenfolge({ kennungen });
  } catch (e) {
    setzeOrdner(konto, () => alt);
    meldeFehler(e);
  }
}

export async function leereOrdner(o: Ordner): Promise<void> {
  const antwort = await frage({
    titel: `„${o.name}“ leeren?`,
    text: "Alle Nachrichten und Unterordner werden endgültig gelöscht.",
    ja: "Endgültig löschen",
    gefahr: true,
  });
  if (antwort !== "ja") return;
  try {
    const anzahl = await befehle.ordner_leeren({ ordner: o.id, konto: o.konto });
    vergissGeleertes(o);
    melde(`${mehrzahl(anzahl, "Nachricht", "Nachrichten")} gelöscht.`);
  } catch (e) {
    meldeFehler(e);
  }
  aktualisiere(o);
}

export async function zieheOrdnerNach(o: Ordner): Promise<void> {
  try {
    await befehle.ordner_nachziehen({ ordner: o.id, konto: o.konto });
  } catch (e) {
    meldeFehler(e);
  }
  aktualisiere(o);
}

function aktualisiere(o: Ordner): void {
  void ladeOrdner(o.konto);
  const l = liste.lies();
  if (l?.konto === o.konto && l.ordner === o.id) void ladeListe();
}
