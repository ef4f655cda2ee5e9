import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { frage } from "../../teile/Dialog";
import { melde } from "../../teile/Meldungen";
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

/** Why a file that is there must not simply be replaced. */
const FRAGEN: Record<string, string> = {
  SCHON_DA: "In diesem Ordner gibt es schon eine Datei mit diesem Namen.",
  GEAENDERT:
    "Die Datei wurde geändert, seit du sie geöffnet hast. Beim Ersetzen gehen diese Änderungen verloren.",
};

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
      const text = FRAGEN[fehlertext(e).split(":", 1)[0]!];
      if (!text) throw e;
      const antwort = await frage({ titel: `„${ziel.name}“ ersetzen?`, text, ja: "Ersetzen", gefahr: true });
      return antwort === "ja" ? lege(true) : null;
    });
  try {
    const pfad = await lege(false);
    if (!pfad) return;
    melde(`„${pfad.slice(pfad.lastIndexOf("/") + 1)}“ ist gespeichert.`, "gut", {
      tat: { text: "Ordner zeigen", tu: () => void befehle.ordner_zeigen({ pfad: ziel.ordner }) },
    });
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
}
