import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import type { Aktionen } from "../../grund/aktionen";
import { speicher } from "../../grund/speicher";
import { melde } from "../../teile/Meldungen";
import type { Gespraech } from "../../typenAssistent";
import { abschrift } from "./abschrift";
import { archiviere } from "./gespraech";

/** The conversation that is getting a name. */
export const umzubenennen = speicher<Gespraech | null>(null);

async function kopiere({ id }: Gespraech): Promise<void> {
  try {
    const { nachrichten } = await befehle.agent_export({ gespraech: id });
    await navigator.clipboard.writeText(abschrift(nachrichten));
    melde("Gespräch kopiert.");
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
}

export const GESPRAECHSAKTIONEN: Aktionen<Gespraech> = [
  {
    name: "umbenennen",
    text: "Umbenennen …",
    symbol: "pencil-simple",
    geht: (g) => !g.archiviert,
    tu: (g) => umzubenennen.setze(g),
  },
  { name: "kopieren", text: "Gespräch kopieren", symbol: "copy", tu: kopiere },
  "trenner",
  {
    name: "archivieren",
    text: (g) => (g.archiviert ? "Wieder öffnen" : "Archivieren"),
    symbol: (g) => (g.archiviert ? "arrow-counter-clockwise" : "archive"),
    tu: (g) => archiviere(g, !g.archiviert),
  },
];
