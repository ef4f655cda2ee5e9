import { lazy, Suspense } from "react";
import { speicher, useSpeicher } from "../../grund/speicher";
import type { Gewaehlt, Wunsch } from "./Dateiwahl";
import { ordnerVon } from "./ordner";

const offen = speicher<{ wunsch: Wunsch; antworte: (wahl: Gewaehlt | null) => void } | null>(null);

function waehle(wunsch: Wunsch): Promise<Gewaehlt | null> {
  offen.lies()?.antworte(null);
  return new Promise((fertig) =>
    offen.setze({
      wunsch,
      antworte(wahl) {
        offen.setze(null);
        fertig(wahl);
      },
    }),
  );
}

/** The paths of files on this computer; none when the user gives up. */
export async function waehleDateien(titel: string, ja: string): Promise<string[]> {
  return (await waehle({ titel, ja, art: "dateien", name: "" }))?.pfade ?? [];
}

/** The path of a single file. */
export async function waehleDatei(titel: string, ja: string): Promise<string | undefined> {
  return (await waehle({ titel, ja, art: "datei", name: "" }))?.pfade[0];
}

/** Where something is to be saved, and under which name. `bisher`: the file that it comes from. */
export function waehleZiel(
  name: string,
  bisher: string | null,
): Promise<{ ordner: string; name: string } | null> {
  const wo = bisher
    ? { ordner: ordnerVon(bisher), name: bisher.slice(bisher.lastIndexOf("/") + 1) }
    : { name };
  return waehle({ titel: "Speichern unter …", ja: "Speichern", art: "speichern", ...wo });
}

// Loaded when somebody asks for the first time.
const Dateiwahl = lazy(() => import("./Dateiwahl").then((m) => ({ default: m.Dateiwahl })));

/** Shows what the functions above ask for. Each window has it once. */
export function Dateifragen() {
  const frage = useSpeicher(offen);
  return (
    frage && (
      <Suspense>
        <Dateiwahl {...frage} />
      </Suspense>
    )
  );
}
