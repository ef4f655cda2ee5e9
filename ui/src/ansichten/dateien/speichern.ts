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

/** Asks where, and before a file is replaced. `schreibe` answers the path. */
export async function speichereUnter(name: string, schreibe: (ziel: Ziel) => Promise<string>): Promise<void> {
  const ziel = await waehleZiel(name);
  if (!ziel) return;
  const lege = (ueberschreiben: boolean) => schreibe({ ...ziel, ueberschreiben });
  try {
    const pfad = await lege(false).catch(async (e: unknown) => {
      if (!fehlertext(e).startsWith("SCHON_DA:")) throw e;
      const antwort = await frage({
        titel: `„${ziel.name}“ ersetzen?`,
        text: "In diesem Ordner gibt es schon eine Datei mit diesem Namen.",
        ja: "Ersetzen",
        gefahr: true,
      });
      return antwort === "ja" ? lege(true) : null;
    });
    if (!pfad) return;
    melde(`„${pfad.slice(pfad.lastIndexOf("/") + 1)}“ ist gespeichert.`, "gut", {
      tat: { text: "Ordner zeigen", tu: () => void befehle.ordner_zeigen({ pfad: ziel.ordner }) },
    });
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
}
