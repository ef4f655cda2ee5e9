// "qd.theme" holds the bare word, so that every window reads the same choice.

export type Thema = "light" | "dark" | "system";

const SCHLUESSEL = "qd.theme";
const dunkel = matchMedia("(prefers-color-scheme: dark)");

export function thema(): Thema {
  const wert = localStorage.getItem(SCHLUESSEL);
  return wert === "light" || wert === "dark" ? wert : "system";
}

function anwenden(): void {
  const wahl = thema();
  document.documentElement.dataset.theme = wahl === "system" ? (dunkel.matches ? "dark" : "light") : wahl;
}

export function setzeThema(wahl: Thema): void {
  if (wahl === "system") localStorage.removeItem(SCHLUESSEL);
  else localStorage.setItem(SCHLUESSEL, wahl);
  anwenden();
}

/** Follows the system and the choice made in another window. */
export function starteThema(): void {
  anwenden();
  dunkel.addEventListener("change", anwenden);
  addEventListener("storage", (e) => {
    if (e.key === SCHLUESSEL) anwenden();
  });
}
