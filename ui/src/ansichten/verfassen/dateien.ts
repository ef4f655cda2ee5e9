import { alsDatenadresse } from "../../teile/schreiben/bilder";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { melde } from "../../teile/Meldungen";
import type { Sendeanhang } from "../../typen";

const HOECHSTENS = 26_214_400;

/** Reads files for sending; a file that no server would take is refused by name. */
export async function alsAnhaenge(dateien: readonly File[]): Promise<Sendeanhang[]> {
  const fertig: Sendeanhang[] = [];
  for (const d of dateien) {
    if (d.size > HOECHSTENS) {
      const mb = Math.ceil(d.size / 1024 / 1024);
      melde(`„${d.name}“ ist ${mb} MB gross — mehr als 25 MB nimmt kaum ein Server an.`, "fehler");
      continue;
    }
    try {
      const adresse = await alsDatenadresse(d);
      fertig.push({
        name: d.name,
        art: d.type || "application/octet-stream",
        daten: adresse.slice(adresse.indexOf(",") + 1),
        groesse: d.size,
      });
    } catch {
      // A folder looks like a file until it is read.
      melde(`„${d.name}“ liess sich nicht lesen.`, "fehler");
    }
  }
  return fertig;
}

/** Files that the user named by their paths. The program reads them and refuses what is too large. */
export async function vonPlatte(pfade: readonly string[]): Promise<Sendeanhang[]> {
  const fertig: Sendeanhang[] = [];
  for (const pfad of pfade) {
    try {
      fertig.push(await befehle.anhang_von_platte({ pfad }));
    } catch (e) {
      melde(fehlertext(e), "fehler");
    }
  }
  return fertig;
}
