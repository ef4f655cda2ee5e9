import { UMKEHR } from "../../grund/namen";
import { istObjekt, liesJson, webadresse } from "./bloecke";

export interface Quelle {
  titel: string;
  stelle: string;
  url: string | null;
}

/** Null: no sources but a text, such as after a clean-up. */
export function liesQuellen(text: string): { anbindung: string; quellen: Quelle[] } | null {
  const q = liesJson(text);
  if (!istObjekt(q) || !Array.isArray(q.quellen)) return null;
  const alsText = (wert: unknown) => (typeof wert === "string" ? wert.replace(UMKEHR, "") : "");
  return {
    anbindung: alsText(q.anbindung),
    quellen: q.quellen.filter(istObjekt).map((e) => ({
      titel: alsText(e.titel) || alsText(e.kennung) || "Ohne Titel",
      stelle: alsText(e.stelle),
      url: webadresse(e.url),
    })),
  };
}
