import { Ablehnung, fehlertext } from "../../aufruf";
import type { Gerufen } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { leitung, type Leitung } from "../../leitung";
import { melde } from "../../teile/Meldungen";
import { nachVerbinden } from "./verbunden";

interface Lauf {
  wartet: boolean;
  /** What the program says about why it takes long. */
  stand: string;
  fehler: { text: string; freigabe: string | null } | null;
}

const RUHE: Lauf = { wartet: false, stand: "", fehler: null };

/** Connecting an account, one at a time. It goes on while the user looks at other pages. */
function verbindungslauf() {
  const lauf = speicher(RUHE);
  let laufende: Leitung | undefined;
  return {
    lauf,
    vergissFehler: () => lauf.setze((alt) => ({ ...alt, fehler: null })),

    /** `verbinde` answers the account's address. `fertig` is called if nobody has broken it off. */
    async beginne(verbinde: (befehle: Gerufen) => Promise<string>, fertig: () => void): Promise<void> {
      if (laufende) return;
      const l = (laufende = leitung((stand) => laufende === l && lauf.setze((alt) => ({ ...alt, stand }))));
      lauf.setze({ ...RUHE, wartet: true });
      try {
        melde(`${await verbinde(l.befehle)} ist verbunden.`);
        if (laufende === l) {
          lauf.setze(RUHE);
          fertig();
        }
        await nachVerbinden();
      } catch (e) {
        if (laufende !== l) return;
        const freigabe = e instanceof Ablehnung ? e.freigabe : null;
        lauf.setze({ ...RUHE, fehler: { text: fehlertext(e), freigabe } });
      } finally {
        if (laufende === l) laufende = undefined;
      }
    },

    brichAb(): void {
      laufende?.lege();
      laufende = undefined;
      lauf.setze(RUHE);
    },
  };
}

export const imBrowser = verbindungslauf();
export const zuExchange = verbindungslauf();

export function brichVerbindenAb(): void {
  imBrowser.brichAb();
  zuExchange.brichAb();
}
