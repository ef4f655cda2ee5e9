import { befehle } from "../befehle";
import { ohneVerbindung } from "./hinweise";

// A sync may fail again although the server answers: then the next look is put off, twice as long each time.
const HOECHSTENS = 30;
let abstand = 1;
let warten = 0;

/** Syncs as soon as a mailbox answers again that was out of reach. Called every few seconds. */
export async function verbindeWieder(gleicheAb: () => Promise<void>): Promise<void> {
  const konten = ohneVerbindung();
  if (!konten.length) {
    abstand = 1;
    warten = 0;
    return;
  }
  if (warten-- > 0) return;
  for (const konto of konten)
    if (await befehle.erreichbar({ konto })) {
      await gleicheAb();
      warten = abstand;
      abstand = Math.min(2 * abstand, HOECHSTENS);
      return;
    }
  warten = 0;
}
