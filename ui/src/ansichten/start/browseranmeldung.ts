import { Ablehnung, fehlertext } from "../../aufruf";
import { speicher } from "../../grund/speicher";
import { leitung, type Leitung } from "../../leitung";
import { melde } from "../../teile/Meldungen";
import { nachVerbinden } from "./verbunden";

interface Anmeldung {
  adresse: string;
  tage: number;
  wartet: boolean;
  fehler: { text: string; freigabe: string | null } | null;
}

const LEER: Anmeldung = { adresse: "", tage: 365, wartet: false, fehler: null };

/** The one sign-in in the browser. It goes on while the user looks at other pages. */
export const browseranmeldung = speicher<Anmeldung>(LEER);

export const setzeAnmeldung = (neu: Partial<Anmeldung>) =>
  browseranmeldung.setze((alt) => ({ ...alt, ...neu }));

let laufende: Leitung | undefined;

/** `mitFreigabe`: an administrator allows the access for the whole company first. */
export async function meldeImBrowserAn(mitFreigabe: boolean): Promise<void> {
  if (laufende) return;
  const l = (laufende = leitung(() => undefined));
  const { adresse, tage } = browseranmeldung.lies();
  setzeAnmeldung({ wartet: true, fehler: null });
  try {
    if (mitFreigabe) await l.befehle.freigabe_starten({ adresse: adresse.trim() });
    const verbunden = await l.befehle.konto_verbinden({
      adresse: adresse.trim() || null,
      aufbewahrungTage: tage,
    });
    melde(`${verbunden} ist verbunden.`);
    if (laufende === l) browseranmeldung.setze(LEER);
    await nachVerbinden();
  } catch (e) {
    if (laufende !== l) return;
    setzeAnmeldung({
      wartet: false,
      fehler: { text: fehlertext(e), freigabe: e instanceof Ablehnung ? e.freigabe : null },
    });
  } finally {
    if (laufende === l) laufende = undefined;
  }
}

export function brichAnmeldungAb(): void {
  laufende?.lege();
  laufende = undefined;
  setzeAnmeldung({ wartet: false, fehler: null });
}
