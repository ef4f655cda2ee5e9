// What the viewer shows, and where it comes from.

import { Ablehnung } from "../../aufruf";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import type { Anlage } from "../../typen";
import { lies } from "./lesen";
import type { Ansicht } from "./zerlegen";

export interface Quelle {
  name: string;
  hole: () => Promise<Ansicht>;
  /** For what the viewer can't show. */
  sonst?: { text: string; tu: () => Promise<unknown> };
  /** For what no other program opens, either. */
  speichere?: () => Promise<void>;
}

/** Of the files that the program can show; it has the same list. */
const ZEIGBAR = /\.(docx|docm|xlsx|xlsm|txt|png|jpe?g|gif|bmp|webp|pdf|mp4|m4v|webm|ogv|mov)$/i;
export const istZeigbar = (name: string) => ZEIGBAR.test(name);

export const offen = speicher<Quelle | null>(null);
export const schliesse = () => offen.setze(null);

function zeige(neue: Quelle): void {
  const quelle: Quelle = {
    ...neue,
    hole: async () => {
      const ansicht = await neue.hole();
      // Nobody will play this film, so nobody else will revoke its address.
      if (ansicht.art === "video" && offen.lies() !== quelle)
        await befehle.medien_sperren({ url: ansicht.video.url });
      return ansicht;
    },
  };
  offen.setze(quelle);
}

export interface Anhangangaben {
  id: string;
  konto: string;
  anhang: string;
  name: string;
}

/** An attachment of a received message. `speichere`: where no program opens it. */
export function zeigeAnhang(
  angaben: Anhangangaben,
  speichere: (angaben: Anhangangaben) => Promise<void>,
): void {
  zeige({
    name: angaben.name,
    hole: () => lies("anhang_ansehen", angaben),
    sonst: { text: "Im Standardprogramm öffnen", tu: () => befehle.anhang_oeffnen(angaben) },
    speichere: () => speichere(angaben),
  });
}

/** A file that is attached to the message being written. */
export function zeigeAnlage(anlage: Anlage): void {
  zeige({ name: anlage.name, hole: () => lies("anlage_ansehen", { anlage }) });
}

/** A file on this computer. */
export function zeigeDatei(pfad: string): void {
  const name = pfad.slice(pfad.lastIndexOf("/") + 1);
  zeige({
    name,
    hole: () => lies("dokument_lesen", { pfad }),
    sonst: { text: "Im Standardprogramm öffnen", tu: () => befehle.datei_oeffnen({ pfad }) },
  });
}

const HOECHSTENS = 12 * 1024 * 1024;

/** A file that was dropped on the window. */
export function zeigeAbgelegte(datei: File): void {
  zeige({
    name: datei.name,
    hole: async () => {
      if (datei.size > HOECHSTENS)
        throw new Ablehnung(`„${datei.name}“ ist zu gross für die Vorschau — höchstens 12 MB.`);
      const inhalt = await datei.arrayBuffer().catch(() => {
        throw new Ablehnung(`„${datei.name}“ liess sich nicht lesen.`);
      });
      return lies("datei_ansehen", { name: datei.name, inhalt: [...new Uint8Array(inhalt)] });
    },
  });
}

/** Files that nobody else on the page takes are shown. */
export function nimmAbgelegte(): () => void {
  const mitDateien = (e: DragEvent) => !e.defaultPrevented && e.dataTransfer?.types.includes("Files");
  const darueber = (e: DragEvent) => {
    if (mitDateien(e)) e.preventDefault();
  };
  const ablegen = (e: DragEvent) => {
    if (!mitDateien(e)) return;
    e.preventDefault();
    const dateien = [...e.dataTransfer!.files];
    const datei = dateien.find((d) => istZeigbar(d.name)) ?? dateien[0];
    if (datei) zeigeAbgelegte(datei);
  };
  document.addEventListener("dragover", darueber);
  document.addEventListener("drop", ablegen);
  return () => {
    document.removeEventListener("dragover", darueber);
    document.removeEventListener("drop", ablegen);
  };
}
