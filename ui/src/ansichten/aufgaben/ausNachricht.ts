import { befehle } from "../../befehle";
import { imHauptfenster } from "../../grund/hauptfenster";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { eigenesKonto, kenneKonten } from "../../zustand/postfach";
import { zeige } from "../../zustand/weg";
import { schluessel } from "../ablage/aenderungen";
import { aufgaben } from "./aufgaben";

export function zeigeAufgabe(konto: string, id: string): void {
  aufgaben.fach.setze(null);
  aufgaben.wahl.setze(schluessel({ konto, id }));
  zeige("aufgaben");
}

/**
 * Where the user's tasks of a message go, and which are there. Beside a shared mailbox they are his own, and no link
 * leads from one mailbox to another: there an open task is known by its title.
 */
export async function aufgabenplatz({ id, konto }: { id: string; konto: string }) {
  await kenneKonten();
  const eigenes = eigenesKonto(konto);
  if (eigenes === konto)
    return { konto, quelle: id, da: await befehle.aufgaben_zu_nachricht({ nachricht: id, konto }) };
  const offene = await befehle.aufgaben({ nurOffene: true, konto: eigenes });
  return { konto: eigenes, quelle: null, da: offene.filter((a) => !a.quelle) };
}

const entstehende = new Map<string, Promise<void>>();

/** Makes a task of a message, which can be opened from there again. Its subject is a start. */
export async function machAufgabe(n: { id: string; konto: string; subject: string }): Promise<void> {
  const nachricht = schluessel(n);
  const entsteht = entstehende.get(nachricht) ?? lege(n).finally(() => entstehende.delete(nachricht));
  entstehende.set(nachricht, entsteht);
  await entsteht;
}

async function lege(n: { id: string; konto: string; subject: string }): Promise<void> {
  const titel = n.subject.trim() || "Nachricht ohne Betreff";
  try {
    const { konto, quelle, da } = await aufgabenplatz(n);
    const schonDa = da.find((a) => a.titel === titel);
    const id =
      schonDa?.id ??
      (await befehle.aufgabe_merken({
        titel,
        faelligMs: null,
        erledigt: false,
        quelle,
        konto,
      }));
    melde(schonDa ? "Diese Aufgabe gibt es schon." : "Aufgabe angelegt.", "gut", {
      tat: imHauptfenster() ? { text: "Zeigen", tu: () => zeigeAufgabe(konto, id) } : undefined,
    });
  } catch (e) {
    meldeFehler(e);
  }
}
