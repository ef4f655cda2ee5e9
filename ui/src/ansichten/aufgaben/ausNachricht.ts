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

/** Makes a task that leads back to its message. Beside a shared mailbox it is the user's own. */
export async function merkeDazu(
  titel: string,
  n: { id: string; konto: string },
  faelligMs: number | null = null,
) {
  await kenneKonten();
  const konto = eigenesKonto(n.konto);
  const aufgabe = { titel, faelligMs, erledigt: false, quelle: n.id, quelleKonto: n.konto, konto };
  return { id: await befehle.aufgabe_merken(aufgabe), konto };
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
    const da = await befehle.aufgaben_zu_nachricht({ nachricht: n.id, konto: n.konto });
    const schonDa = da.find((a) => a.titel === titel);
    const { id, konto } = schonDa ?? (await merkeDazu(titel, n));
    melde(schonDa ? "Diese Aufgabe gibt es schon." : "Aufgabe angelegt.", "gut", {
      tat: imHauptfenster() ? { text: "Zeigen", tu: () => zeigeAufgabe(konto, id) } : undefined,
    });
  } catch (e) {
    meldeFehler(e);
  }
}
