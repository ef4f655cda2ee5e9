import { useEffect, useState } from "react";
import { befehle } from "../../befehle";
import { Ikone } from "../../teile/Ikone";
import type { Dateieintrag } from "../../typenDienste";
import { fuelle, verkleinere } from "../../teile/verkleinern";

const ZEIGBAR = /\.(png|jpe?g|gif|bmp|webp|pdf)$/i;
const HOECHSTENS = 5 * 1024 * 1024;

/** Small pictures that were read, by path and time of change. */
const gelesen = new Map<string, string>();
const MERKEN = 200;
const MASS = 56;

// One file at a time: the disk and the program have other things to do. One on a drive that doesn't answer
// holds up the others only for a while.
let letzte: Promise<unknown> = Promise.resolve();
const GEDULD_MS = 3000;
const geduld = () => new Promise((fertig) => setTimeout(fertig, GEDULD_MS));

async function verkleinert(pfad: string): Promise<string> {
  const { art, daten } = await befehle.anhang_von_platte({ pfad });
  const klein = /\.pdf$/i.test(pfad)
    ? await import("../betrachter/Pdf").then((m) => m.ersteSeite(daten, MASS, GEDULD_MS))
    : await bildVon(art, daten);
  return klein.toDataURL("image/webp", 0.8);
}

async function bildVon(art: string, daten: string): Promise<HTMLCanvasElement> {
  const bild = await verkleinere(art, daten, MASS, AbortSignal.timeout(GEDULD_MS));
  if (!bild) throw new Error("unlesbar");
  const flaeche = document.createElement("canvas");
  fuelle(flaeche, bild);
  return flaeche;
}

/** The file's symbol, and instead of it a small picture as soon as there is one. */
export function Vorschau({ e, ikone }: { e: Dateieintrag; ikone: string }) {
  const schluessel = `${e.geaendert} ${e.pfad}`;
  const [bild, setBild] = useState(() => gelesen.get(schluessel));
  const zeigbar = ZEIGBAR.test(e.name) && e.groesse !== null && e.groesse <= HOECHSTENS;
  useEffect(() => {
    setBild(gelesen.get(schluessel));
    if (!zeigbar || gelesen.has(schluessel)) return;
    let sichtbar = true;
    const lies = async () => {
      // Rows that were scrolled away meanwhile don't matter any more.
      if (!sichtbar) return;
      // What gives no picture keeps its symbol, and isn't tried again.
      const klein = await verkleinert(e.pfad).catch(() => "");
      gelesen.set(schluessel, klein);
      if (gelesen.size > MERKEN) gelesen.delete(gelesen.keys().next().value!);
      if (sichtbar) setBild(klein);
    };
    letzte = letzte.then(() => Promise.race([lies(), geduld()]));
    return () => void (sichtbar = false);
  }, [schluessel, zeigbar, e.pfad]);
  return bild ? <img src={bild} alt="" /> : <Ikone name={ikone} />;
}
