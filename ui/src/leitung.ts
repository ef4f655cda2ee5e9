import { Ablehnung, invoke, sende } from "./aufruf";
import { befehleUeber, type Gerufen } from "./befehle";

export interface Leitung {
  /** The commands, called over this line. */
  befehle: Gerufen;
  /** Ends what runs; the user no longer wants it. */
  lege(): void;
}

const PAUSE = 100;
const pause = () => new Promise((weiter) => setTimeout(weiter, PAUSE));

async function frage(was: "hoeren" | "auflegen", marke: string, stand: number): Promise<unknown> {
  try {
    return await (await sende(`leitung/${was}`, stand, marke)).json();
  } catch {
    return null;
  }
}

/**
 * For commands that ask a language model: `zeige` gets the text that there is so far, all of it each time. A line
 * that is not known yet, or no longer, answers null; then the call itself tells which.
 */
export function leitung(zeige: (bisher: string) => void): Leitung {
  const laufende = new Set<string>();
  let zu = false;

  const hoere = async (marke: string) => {
    for (let stand = 0; laufende.has(marke); await pause()) {
      const mehr = (await frage("hoeren", marke, stand)) as { stand: number; text: string } | null;
      if (!mehr || !laufende.has(marke)) continue;
      stand = mehr.stand;
      zeige(mehr.text);
    }
  };
  const legeAuf = async (marke: string) => {
    while (laufende.has(marke) && !(await frage("auflegen", marke, 0))) await pause();
  };
  const lege = () => {
    zu = true;
    laufende.forEach((marke) => void legeAuf(marke));
  };

  return {
    lege,
    befehle: befehleUeber(async (name, args) => {
      // Something else may have come before the call.
      if (zu) throw new Ablehnung("Abgebrochen.");
      const marke = crypto.randomUUID();
      laufende.add(marke);
      if (laufende.size === 1) addEventListener("beforeunload", lege);
      try {
        const antwort = invoke(name, args, marke);
        void hoere(marke);
        return await antwort;
      } finally {
        laufende.delete(marke);
        if (!laufende.size) removeEventListener("beforeunload", lege);
      }
    }),
  };
}
