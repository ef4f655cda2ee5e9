// Which folder the file browser shows, and where it can begin.

import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher, type Speicher } from "../../grund/speicher";
import type { Dateieintrag } from "../../typenDienste";

export type Ort = Awaited<ReturnType<typeof befehle.dateiorte>>[number];

const ZULETZT = "dateien.ordner";

/** The view's folder. Null until the user or the first place has named one. */
export const ordner: Speicher<string | null> = speicher(liesSeite<string | null>(ZULETZT, null));
ordner.horche(() => merkeSeite(ZULETZT, ordner.lies()));

let geholt: Promise<Ort[]> | undefined;

/** The same folder can have two names; it is listed once. A network drive may keep this waiting. */
export function holeOrte(): Promise<Ort[]> {
  geholt ??= befehle
    .dateiorte()
    .then((orte) => orte.filter((o, i) => orte.findIndex((p) => p.pfad === o.pfad) === i));
  geholt.catch(() => (geholt = undefined));
  return geholt;
}

/** "/home/anna/Pläne" as the folders that lead there, the root first. */
export function wegZu(pfad: string): { name: string; pfad: string }[] {
  const trenner = pfad.includes("\\") ? "\\" : "/";
  const weg: { name: string; pfad: string }[] = [];
  for (let ende = pfad.indexOf(trenner); ende >= 0; ende = pfad.indexOf(trenner, ende + 1)) {
    const anfang = pfad.slice(0, ende);
    const name = anfang.slice(anfang.lastIndexOf(trenner) + 1);
    if (name || !weg.length) weg.push({ name: name || trenner, pfad: anfang || trenner });
  }
  const letzter = pfad.slice(pfad.lastIndexOf(trenner) + 1);
  if (letzter) weg.push({ name: letzter, pfad });
  return weg;
}

/** Where a link leads may be out of reach for minutes, so it is only asked when somebody goes there. */
export async function fuehrtInOrdner({
  pfad,
  verweis,
}: Pick<Dateieintrag, "pfad" | "verweis">): Promise<boolean> {
  return (
    verweis &&
    befehle.ordner_lesen({ pfad }).then(
      () => true,
      () => false,
    )
  );
}

export const ordnerVon = (pfad: string) => pfad.slice(0, pfad.lastIndexOf("/")) || "/";
