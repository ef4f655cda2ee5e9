import { Ablehnung, klageVon } from "../../aufruf";
import type { Gerufen } from "../../befehle";
import { BEIM_VERBINDEN, erklaere, type Erklaert } from "../../grund/gruende";
import { speicher } from "../../grund/speicher";
import { leitung, type Leitung } from "../../leitung";
import { melde } from "../../teile/Meldungen";
import { nachVerbinden } from "./verbunden";

/** Why a mailbox could not be connected, and perhaps where an administrator can allow it. */
export type Verbindungsfehler = Erklaert & { freigabe: string | null };

export const verbindungsfehler = (fehler: unknown): Verbindungsfehler => ({
  ...erklaere(klageVon(fehler), BEIM_VERBINDEN),
  freigabe: fehler instanceof Ablehnung ? fehler.freigabe : null,
});

interface Lauf {
  wartet: boolean;
  /** What the program says about why it takes long. */
  stand: string;
  fehler: Verbindungsfehler | null;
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
        lauf.setze({ ...RUHE, fehler: verbindungsfehler(e) });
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
