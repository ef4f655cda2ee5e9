import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import type { Aktionen } from "../../grund/aktionen";
import { speicher } from "../../grund/speicher";
import { vollesDatum } from "../../grund/zeit";
import { melde } from "../../teile/Meldungen";
import type { Chatnachricht, Gespraech } from "../../typenAssistent";
import { liesFreigabe, angaben } from "./freigabe";
import { archiviere } from "./gespraech";
import { werkzeugname } from "./werkzeuge";

/** The conversation that is getting a name. */
export const umzubenennen = speicher<Gespraech | null>(null);

const SPRECHER: Partial<Record<Chatnachricht["rolle"], string>> = { nutzer: "Ich", assistent: "Vemra" };

function abschrift(n: Chatnachricht): string {
  const f = n.rolle === "freigabe" ? liesFreigabe(n.text) : null;
  const text = f
    ? [
        werkzeugname(f.werkzeug),
        ...angaben(f.argumente).map((a) => `${a.name}: ${a.zeilen.join(", ")}`),
      ].join("\n")
    : n.text;
  return `${SPRECHER[n.rolle] ?? "Vemra"}, ${vollesDatum(n.zeit)}:\n${text}`;
}

async function kopiere({ id }: Gespraech): Promise<void> {
  try {
    const { nachrichten } = await befehle.agent_export({ gespraech: id });
    await navigator.clipboard.writeText(nachrichten.map(abschrift).join("\n\n"));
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
