import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import type { Aktionen } from "../../teile/aktionen";
import { kopiere } from "../../teile/kopieren";
import type { Gespraech } from "../../typenAssistent";
import { abschrift } from "./abschrift";
import { archiviere } from "./gespraech";

/** The conversation that is getting a name. */
export const umzubenennen = speicher<Gespraech | null>(null);

const kopiereGespraech = ({ id }: Gespraech) =>
  kopiere(
    befehle.agent_export({ gespraech: id }).then((g) => abschrift(g.nachrichten)),
    "Gespräch kopiert.",
  );

export const GESPRAECHSAKTIONEN: Aktionen<Gespraech> = [
  {
    name: "umbenennen",
    text: "Umbenennen …",
    symbol: "pencil-simple",
    geht: (g) => !g.archiviert,
    tu: (g) => umzubenennen.setze(g),
  },
  { name: "kopieren", text: "Gespräch kopieren", symbol: "copy", tu: kopiereGespraech },
  "trenner",
  {
    name: "archivieren",
    text: (g) => (g.archiviert ? "Wieder öffnen" : "Archivieren"),
    symbol: (g) => (g.archiviert ? "arrow-counter-clockwise" : "archive"),
    tu: (g) => archiviere(g, !g.archiviert),
  },
];
