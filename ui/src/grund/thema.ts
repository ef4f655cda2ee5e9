// "qd.theme" holds the bare word, so that every window reads the same choice.

import { speicher } from "./speicher";

export type Thema = "light" | "dark" | "system";

const SCHLUESSEL = "qd.theme";
const vomSystem = matchMedia("(prefers-color-scheme: dark)");

export function thema(): Thema {
  const wert = localStorage.getItem(SCHLUESSEL);
  return wert === "light" || wert === "dark" ? wert : "system";
}

/** Whether the window is dark right now. */
export const dunkel = speicher(false);

function anwenden(): void {
  const wahl = thema();
  const gilt = wahl === "system" ? (vomSystem.matches ? "dark" : "light") : wahl;
  document.documentElement.dataset.theme = gilt;
  dunkel.setze(gilt === "dark");
}

export function setzeThema(wahl: Thema): void {
  if (wahl === "system") localStorage.removeItem(SCHLUESSEL);
  else localStorage.setItem(SCHLUESSEL, wahl);
  anwenden();
}

/** Follows the system and the choice made in another window. */
export function starteThema(): void {
  anwenden();
  vomSystem.addEventListener("change", anwenden);
  addEventListener("storage", (e) => {
    if (e.key === SCHLUESSEL) anwenden();
  });
}
