import { befehle } from "../../befehle";
import { hinweisAus } from "../../zustand/hinweise";
import { takt } from "../../zustand/takte";
import { zeige } from "./weg";

const STUNDE = 3_600_000;

async function sieNach(): Promise<void> {
  const { verfuegbar, neue } = await befehle.update_pruefen();
  hinweisAus("fassung", verfuegbar ? `QXV Vemra ${neue} liegt bereit.` : null, {
    text: "Ansehen",
    tu: () => zeige("einstellungen", "aktualisierung"),
  });
}

/** Says in the main window when there is a newer version of the program. Failures are no news. */
export function hueteFassung(): () => void {
  void sieNach().catch(() => undefined);
  return takt(STUNDE, sieNach);
}
