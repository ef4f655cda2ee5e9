import type { Editor } from "@tiptap/react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { frage } from "../../teile/Dialog";
import { allesOffen } from "../../teile/fenster";
import { mailtext } from "../../teile/schreiben/ausgabe";
import type { Entwurf, Sendung } from "../../typen";
import { meldeAnderenFenstern } from "../../zustand/takte";
import { antwortAuf, fassungsname, vermerke, vorgaenger } from "./bezug";
import type { Gesichertes } from "./useBriefstand";
import { briefe, IM_POSTAUSGANG, sageImHauptfenster } from "./zwischenstand";

/** "sichern" is saved, too, but stays in its window. */
export type Versandweg = "senden" | "entwurf" | "sichern";

interface Fertiges {
  token: string;
  entwurf: Entwurf;
  editor: Editor;
  empfaenger: { an: string[]; cc: string[]; bcc: string[] };
}

/** The text is in good hands: forget it and close the window. */
export async function schliesse(token: string): Promise<void> {
  await briefe.sichere(token, null);
  await allesOffen();
  await befehle.fenster_schliessen().catch(() => undefined);
}

/** True when the message may go out without a subject. */
export async function frageNachBetreff(): Promise<boolean> {
  const antwort = await frage({
    titel: "Ohne Betreff senden?",
    ja: "Senden",
    nein: "Betreff eintragen",
    sendet: true,
  });
  if (antwort !== "ja") document.getElementById("qd-betreff")?.focus();
  return antwort === "ja";
}

/** True when the message may go out although `neues` has become of its draft. */
export async function frageTrotzdem(neues: string): Promise<boolean> {
  const antwort = await frage({
    titel: "Trotzdem senden?",
    text: neues,
    ja: "Senden",
    nein: "Zurück",
    sendet: true,
  });
  return antwort === "ja";
}

function sendung(f: Fertiges, kennung: string): Sendung {
  const e = f.entwurf;
  return {
    ...f.empfaenger,
    betreff: e.betreff,
    html: mailtext(f.editor),
    anlagen: e.anlagen ?? [],
    kennung,
    konto: e.konto,
    uebernahme: e.uebernahme ?? null,
    ersetzt: vorgaenger(e),
    antwortAuf: antwortAuf(e),
    verweise: e.verweise,
  };
}

/** Saves a letter that is written on. */
export async function sichere(f: Fertiges): Promise<Gesichertes> {
  const da = await befehle.entwurf_speichern({
    ...sendung(f, fassungsname(f.token, f.entwurf)),
    bleibt: true,
  });
  meldeAnderenFenstern();
  return {
    gespeichert: { id: da!.id, konto: f.entwurf.konto, fassung: "" },
    uebernommen: da!.uebernommen,
  };
}

/** Queues the message or saves it as a draft. Answers the reason when it was refused. */
export async function verschicke(f: Fertiges, weg: "senden" | "entwurf"): Promise<string | null> {
  const e = f.entwurf;
  try {
    if (weg === "senden") await befehle.senden(sendung(f, f.token));
    else await befehle.entwurf_speichern(sendung(f, fassungsname(f.token, e)));
  } catch (grund) {
    return fehlertext(grund);
  }
  const klage = await vermerke(e, f.token, weg);
  meldeAnderenFenstern();
  sageImHauptfenster(weg === "senden" ? IM_POSTAUSGANG : "Der Entwurf ist gespeichert.");
  if (klage) sageImHauptfenster(klage);
  return null;
}
