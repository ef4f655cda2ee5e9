import { fehlertext, grundVon } from "../../aufruf";
import { befehle } from "../../befehle";
import { frage } from "../../teile/Dialog";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Anhangangaben } from "../betrachter/betrachter";
import { waehleZiel } from "./waehlen";

interface Ziel {
  ordner: string;
  name: string;
  ueberschreiben: boolean;
}

/** "Speichern unter …" for an attachment of a received message. */
export function speichereAnhang(angaben: Anhangangaben): Promise<void> {
  return speichereUnter(angaben.name, ({ name, ...ziel }) =>
    befehle.anhang_ablegen({ ...angaben, ...ziel, wunschname: name }),
  );
}

/** Asks where, and before a file is replaced. `schreibe` answers the path. `bisher`: where it lies already. */
export async function speichereUnter(
  name: string,
  schreibe: (ziel: Ziel) => Promise<string>,
  bisher: string | null = null,
): Promise<void> {
  const ziel = await waehleZiel(name, bisher);
  if (!ziel) return;
  const lege = (ueberschreiben: boolean): Promise<string | null> =>
    schreibe({ ...ziel, ueberschreiben }).catch(async (e: unknown) => {
      if (!["schon_da", "geaendert"].includes(grundVon(e))) throw e;
      const antwort = await frage({
        titel: `„${ziel.name}“ ersetzen?`,
        text: fehlertext(e),
        ja: "Ersetzen",
        gefahr: true,
      });
      return antwort === "ja" ? lege(true) : null;
    });
  try {
    const pfad = await lege(false);
    if (!pfad) return;
    melde(`Abgelegt: ${pfad}`, "gut", {
      tat: { text: "Ordner zeigen", tu: () => void befehle.ordner_zeigen({ pfad: ziel.ordner }) },
    });
  } catch (e) {
    meldeFehler(e);
  }
}
