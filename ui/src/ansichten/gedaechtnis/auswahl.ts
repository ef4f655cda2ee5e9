// Which facts are shown, and what is said about each at a glance.

import { wortsuche } from "../../grund/wortsuche";
import type { Gedaechtniseintrag } from "../../typenAssistent";

export type Fach = "alle" | "widerspruch" | "angeheftet" | "pruefen" | "ausgeschlossen";

export const FAECHER: readonly [Fach, string, (e: Gedaechtniseintrag) => boolean][] = [
  ["alle", "Alle", () => true],
  ["widerspruch", "Mit Widerspruch", (e) => e.offeneKonflikte > 0],
  ["angeheftet", "Angeheftet", (e) => e.pflege.wichtig],
  ["pruefen", "Abgelaufen oder zu prüfen", (e) => !e.gesperrt && e.pflege.erneutPruefen],
  ["ausgeschlossen", "Ausgeschlossen", (e) => e.gesperrt],
];

/** What the user has to decide. An excluded fact is decided. */
export const istOffen = (e: Gedaechtniseintrag) => e.offeneKonflikte > 0 && !e.gesperrt;

/** Those in `fach` in which every word of `suche` occurs. */
export function waehleAus(
  alle: readonly Gedaechtniseintrag[],
  fach: Fach,
  suche: string,
): readonly Gedaechtniseintrag[] {
  const passt = FAECHER.find(([f]) => f === fach)![2];
  const sucht = wortsuche(suche);
  return alle.filter((e) => passt(e) && sucht(`${e.text} ${e.thema} ${e.schluessel}`));
}

export function merkmale(e: Gedaechtniseintrag): { text: string; art?: "warnung" | "gut" }[] {
  const { pflege } = e;
  return [
    e.gesperrt && { text: "Ausgeschlossen" },
    e.offeneKonflikte > 0 && { text: "Widerspruch", art: "warnung" as const },
    !e.gesperrt && pflege.zustand === "abgelaufen" && { text: "Abgelaufen", art: "warnung" as const },
    !e.gesperrt && pflege.zustand === "pruefen" && { text: "Quelle zu prüfen", art: "warnung" as const },
    !e.gesperrt && pflege.zustand === "feld_bestaetigt" && { text: "Quelle stimmt", art: "gut" as const },
    pflege.wichtig && { text: "Angeheftet" },
  ].filter((m) => m !== false);
}
