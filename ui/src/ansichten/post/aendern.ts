// Edits of messages. They show at once and reach the provider later; a refusal takes them back.

import { befehle } from "../../befehle";
import { engpass } from "../../grund/engpass";
import { frage } from "../../teile/Dialog";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Nachricht, Ordner } from "../../typen";
import { ladeOrdner, ordnerVon } from "../../zustand/postfach";
import { meldeAnderenFenstern } from "../../zustand/takte";
import { detail } from "./detail";
import { aendereZeile, ladeListe, mitAenderung, nimmHeraus, zaehleNeu } from "./liste";
import { bieteRueckgaengig, nachRueckkehr, type Schritt } from "./rueckgaengig";
import { offen, type Bezug } from "./stand";
import { frischeTrefferAuf } from "./suche";

/** What an edit needs to know of a message, from a row, a hit or the reading pane. */
export interface Post extends Bezug {
  ordner: string;
}

/** Marks go out one after the other: of two at once the program could carry out the newer one first. */
const derReiheNach = engpass(1);

async function aendere(
  post: Bezug,
  alt: Partial<Nachricht>,
  neu: Partial<Nachricht>,
  sende: () => Promise<null>,
) {
  const zeige = (werte: Partial<Nachricht>) => {
    aendereZeile(post, werte);
    detail.setze((d) => (d.wert && d.id === post.id ? { ...d, wert: { ...d.wert, ...werte } } : d));
  };
  zeige(neu);
  try {
    await mitAenderung(() => derReiheNach(sende));
    meldeAnderenFenstern();
  } catch (e) {
    zeige(alt);
    void ladeListe(); // it may have become something else meanwhile
    meldeFehler(e);
  }
}

export async function setzeGelesen(post: Bezug, gelesen: boolean): Promise<void> {
  await aendere(post, { isRead: !gelesen }, { isRead: gelesen }, () =>
    befehle.gelesen({ id: post.id, konto: post.konto, gelesen }),
  );
  zaehleNeu(post.konto);
}

export function setzeMerker(post: Bezug, markiert: boolean): Promise<void> {
  return aendere(post, { isFlagged: !markiert }, { isFlagged: markiert }, () =>
    befehle.markiert({ id: post.id, konto: post.konto, markiert }),
  );
}

export function setzeKategorien(post: Bezug, alt: string[], neu: string[]): Promise<void> {
  return aendere(post, { kategorien: alt }, { kategorien: neu }, () =>
    befehle.kategorien_setzen({ id: post.id, konto: post.konto, kategorien: neu, vorher: alt }),
  );
}

const nachWeg = new Set<() => void>();

/** Calls when a message was moved or deleted from this window. */
export function wennEineGeht(tu: () => void): () => void {
  nachWeg.add(tu);
  return () => nachWeg.delete(tu);
}

async function entferne(
  { id, konto, ordner }: Post,
  was: Schritt["was"],
  ziel: string,
  sende: () => Promise<string>,
): Promise<boolean> {
  const warOffen = offen.lies()?.id === id;
  const setzeEin = nimmHeraus({ id, konto });
  const gesendet = mitAenderung(() => nachRueckkehr(sende));
  const marke = gesendet.catch(() => "");
  void bieteRueckgaengig({ was, ziel, marke, post: { id, konto, ordner }, offen: warOffen, setzeEin });
  try {
    if (!(await gesendet)) melde(was === "geloescht" ? "Gelöscht." : "Verschoben.");
    await marke; // so that it is offered before the window closes
    zaehleNeu(konto);
    for (const tu of nachWeg) tu();
    return true;
  } catch (e) {
    void ladeListe();
    frischeTrefferAuf();
    meldeFehler(e);
    return false;
  }
}

/** True when the message has left its folder. */
export async function verschiebe(post: Post, ziel: string): Promise<boolean> {
  if (ziel === post.ordner) return false;
  const name = ordnerVon(post.konto).find((o) => o.id === ziel)?.name ?? "";
  return entferne(post, "verschoben", name, () =>
    befehle.verschieben({ id: post.id, konto: post.konto, ziel }),
  );
}

/** In a window that is just coming up they may not be known yet. */
async function bekannteOrdner(konto: string): Promise<Ordner[]> {
  if (!ordnerVon(konto).length) await ladeOrdner(konto);
  return ordnerVon(konto);
}

export async function archiviere(post: Post): Promise<boolean> {
  const archiv = (await bekannteOrdner(post.konto)).find((o) => o.role === "archive");
  if (archiv) return verschiebe(post, archiv.id);
  melde("Dieses Postfach hat keinen Archivordner.", "fehler");
  return false;
}

/** In the trash nothing is deleted singly: the program would only move it to where it is. */
export function warumNichtLoeschbar(post: Post): string | null {
  const ordner = ordnerVon(post.konto).find((o) => o.id === post.ordner);
  if (ordner?.role !== "trash") return null;
  return `„${ordner.name}“ wird nur im Ganzen geleert: mit „Leeren …“ im Menü des Ordners.`;
}

export async function loesche(post: Post): Promise<boolean> {
  const mitPapierkorb = (await bekannteOrdner(post.konto)).some((o) => o.role === "trash");
  if (!mitPapierkorb) {
    const antwort = await frage({
      titel: "Nachricht endgültig löschen?",
      text: "Dieses Postfach hat keinen Papierkorb. Die Nachricht lässt sich nicht zurückholen.",
      ja: "Endgültig löschen",
      gefahr: true,
    });
    if (antwort !== "ja") return false;
  }
  return entferne(post, "geloescht", "", () => befehle.loeschen({ id: post.id, konto: post.konto }));
}
