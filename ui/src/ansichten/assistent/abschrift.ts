// A conversation as plain text, for the clipboard.

import { vollesDatum } from "../../grund/zeit";
import type { Chatnachricht } from "../../typenAssistent";
import { bloecke, type Block } from "./bloecke";
import { angaben, liesFreigabe } from "./freigabe";
import { liesGetanes } from "./protokoll";
import { liesQuellen } from "./quellen";
import { werkzeugname } from "./werkzeuge";

const reihe = (...teile: (string | null)[]) => teile.filter(Boolean).join(" · ");

function blocktext(b: Block): string {
  switch (b.art) {
    case "text":
    case "roh":
      return b.text.trim();
    case "kennzahlen":
      return b.werte.map((k) => reihe(`${k.titel}: ${k.wert}`, k.hinweis)).join("\n");
    case "diagramm": {
      const { titel, einheit, werte } = b.diagramm;
      return [titel, ...werte.map((w) => `${w.name}: ${w.wert} ${einheit}`.trim())]
        .filter(Boolean)
        .join("\n");
    }
    case "karten":
      return b.karten.map((k) => `- ${reihe(k.titel, k.unter, k.zeit, k.url)}`).join("\n");
    default:
      return "";
  }
}

function inhalt({ rolle, text }: Chatnachricht): string {
  const f = rolle === "freigabe" ? liesFreigabe(text) : null;
  if (f)
    return [
      `${werkzeugname(f.werkzeug, f.argumente)} (Freigabe ${f.id})`,
      ...angaben(f.argumente).map((a) => `${a.name}: ${a.zeilen.join(", ")}`),
    ].join("\n");
  const g = rolle === "aktion" ? liesGetanes(text) : null;
  if (g && !g.name) return g.grund ?? "";
  if (g) return reihe(g.name, g.grund === null ? "ausgeführt" : `nicht ausgeführt: ${g.grund}`, g.hinweis);
  const q = rolle === "quellen" ? liesQuellen(text) : null;
  if (q) return ["Quellen:", ...q.quellen.map((e) => `- ${reihe(e.titel, e.stelle, e.url)}`)].join("\n");
  if (rolle !== "assistent") return text;
  return bloecke(text).map(blocktext).filter(Boolean).join("\n\n");
}

export function abschrift(nachrichten: readonly Chatnachricht[]): string {
  return nachrichten
    .map((n) => `${n.rolle === "nutzer" ? "Ich" : "Vemra"}, ${vollesDatum(n.zeit)}:\n${inhalt(n)}`)
    .join("\n\n");
}
