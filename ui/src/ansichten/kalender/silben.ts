// Where long words may be broken. The browser could do it, but reads its dictionary for that with the first word:
// the window stands still for one to two seconds, and 40 MB are gone.

import muster from "hyphenation.de";

const LANG = 8;
const WORT = new RegExp(`\\p{L}{${LANG},}`, "gu");
const TRENNSTELLE = "\u00ad";
/** No fewer letters than this stand alone on a line. */
const MINDESTENS = 3;

/** Pieces of words, and the same with figures between the letters: the highest one counts, an odd one allows a break. */
let stuecke: ReadonlyMap<string, string> | undefined;
let laengstes = 0;

function lies(): ReadonlyMap<string, string> {
  const alle = new Map<string, string>();
  for (const [laenge, text] of Object.entries(muster.patterns))
    for (let i = 0; i < text.length; i += Number(laenge)) {
      const stueck = text.slice(i, i + Number(laenge));
      const buchstaben = stueck.replace(/\d/g, "");
      alle.set(buchstaben, stueck);
      laengstes = Math.max(laengstes, buchstaben.length);
    }
  return alle;
}

function trenne(wort: string): string {
  stuecke ??= lies();
  const text = `_${wort.toLowerCase()}_`;
  const werte = new Array<number>(text.length + 1).fill(0);
  for (let von = 0; von < text.length; von++)
    for (let bis = von + 2; bis <= Math.min(text.length, von + laengstes); bis++) {
      let stelle = von;
      for (const zeichen of stuecke.get(text.slice(von, bis)) ?? "")
        if (zeichen >= "0" && zeichen <= "9") werte[stelle] = Math.max(werte[stelle]!, Number(zeichen));
        else stelle++;
    }
  let fertig = "";
  for (let i = 0; i < wort.length; i++) {
    const erlaubt = i >= MINDESTENS && i <= wort.length - MINDESTENS && werte[i + 1]! % 2 === 1;
    fertig += (erlaubt ? TRENNSTELLE : "") + wort[i];
  }
  return fertig;
}

const bekannt = new Map<string, string>();

function getrennt(wort: string): string {
  const fertig = bekannt.get(wort) ?? trenne(wort);
  bekannt.set(wort, fertig);
  return fertig;
}

/** The text with the places at which its long words may be broken. */
export function mitTrennstellen(text: string): string {
  return text.replace(WORT, getrennt);
}
