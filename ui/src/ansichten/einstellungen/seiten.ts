import { createElement, type ComponentType } from "react";
import { useSpeicher } from "../../grund/speicher";
import { Gedaechtnis } from "../gedaechtnis/Gedaechtnis";
import { gaeste, type Gast } from "../plugins/gaeste";
import { Pluginrahmen } from "../plugins/Pluginrahmen";
import { Abwesenheit } from "./Abwesenheit";
import { Aktualisierung } from "./Aktualisierung";
import { Anbindungen } from "./Anbindungen";
import { Ansicht } from "./Ansicht";
import { Assistent } from "./Assistent";
import { Benachrichtigungen } from "./Benachrichtigungen";
import { Datenschutz } from "./Datenschutz";
import { Erweiterungen } from "./Erweiterungen";
import { Ki } from "./ki/Ki";
import { Konten } from "./Konten";
import { Mcp } from "./Mcp";
import { Regeln } from "./Regeln";
import { Signaturen } from "./Signaturen";
import { Spamfilter } from "./Spamfilter";
import { Ueber } from "./Ueber";

export interface Einstellungsseite {
  id: string;
  titel: string;
  ikone: string;
  Seite: ComponentType;
}

/** The pages of the settings, in this order. Texts of the program name them by their titles. */
export const SEITEN: readonly Einstellungsseite[] = [
  { id: "konten", titel: "Konten", ikone: "at", Seite: Konten },
  { id: "ansicht", titel: "Ansicht", ikone: "sun", Seite: Ansicht },
  { id: "benachrichtigungen", titel: "Benachrichtigungen", ikone: "bell", Seite: Benachrichtigungen },
  { id: "signaturen", titel: "Signaturen", ikone: "signature", Seite: Signaturen },
  { id: "regeln", titel: "Regeln", ikone: "funnel", Seite: Regeln },
  { id: "abwesenheit", titel: "Abwesenheit", ikone: "airplane-tilt", Seite: Abwesenheit },
  { id: "ki", titel: "KI", ikone: "sparkle", Seite: Ki },
  { id: "assistent", titel: "Assistent", ikone: "chat-teardrop-text", Seite: Assistent },
  { id: "gedaechtnis", titel: "Kontext und Gedächtnis", ikone: "brain", Seite: Gedaechtnis },
  { id: "anbindungen", titel: "Anbindungen", ikone: "plugs", Seite: Anbindungen },
  { id: "mcp", titel: "MCP", ikone: "robot", Seite: Mcp },
  { id: "spamfilter", titel: "Spamfilter", ikone: "shield-check", Seite: Spamfilter },
  { id: "erweiterungen", titel: "Erweiterungen", ikone: "puzzle-piece", Seite: Erweiterungen },
  { id: "datenschutz", titel: "Datenschutz und Protokoll", ikone: "shield-star", Seite: Datenschutz },
  { id: "aktualisierung", titel: "Aktualisierung", ikone: "arrow-circle-up", Seite: Aktualisierung },
  { id: "ueber", titel: "Über", ikone: "info", Seite: Ueber },
];

/** Where a plugin brings along the page of that id, it takes the place of ours. */
function seiteAus(gast: Gast, ersetzt?: Einstellungsseite): Einstellungsseite {
  return {
    id: ersetzt?.id ?? `${gast.plugin} ${gast.id}`,
    titel: ersetzt?.titel ?? gast.titel,
    ikone: ersetzt?.ikone ?? gast.icon,
    Seite: () => createElement("div", { className: "qd-pluginseite" }, createElement(Pluginrahmen, { gast })),
  };
}

function mitGaesten(alle: readonly Gast[]): readonly Einstellungsseite[] {
  return [
    ...SEITEN.map((s) => {
      const gast = alle.find((g) => g.ort === s.id);
      return gast ? seiteAus(gast, s) : s;
    }),
    ...alle.filter((g) => g.ort === "einstellungen").map((g) => seiteAus(g)),
  ];
}

let zuletzt = { alle: gaeste.lies(), seiten: mitGaesten(gaeste.lies()) };

/** The program's pages and those of plugins. */
export function useSeiten(): readonly Einstellungsseite[] {
  const alle = useSpeicher(gaeste);
  if (alle !== zuletzt.alle) zuletzt = { alle, seiten: mitGaesten(alle) };
  return zuletzt.seiten;
}
