import { befehle } from "../../befehle";
import { hebeHinweisAuf, zeigeHinweis } from "../../zustand/hinweise";
import { takt } from "../../zustand/takte";
import { zeige } from "../../zustand/weg";

const STUNDE = 3_600_000;

async function sieNach(): Promise<void> {
  const { verfuegbar, neue } = await befehle.update_pruefen();
  if (!verfuegbar) return hebeHinweisAuf("fassung");
  zeigeHinweis({
    quelle: "fassung",
    text: `QXV Vemra ${neue} liegt bereit.`,
    symbol: "arrow-circle-up",
    taten: [{ text: "Ansehen", tu: () => zeige("einstellungen", "aktualisierung") }],
  });
}

/** Says in the main window when there is a newer version of the program. Failures are no news. */
export function hueteFassung(): () => void {
  void sieNach().catch(() => undefined);
  return takt(STUNDE, sieNach);
}
