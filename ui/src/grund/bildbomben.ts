// A picture of a few kilobytes can have so many pixels that painting it fills the memory, and the window stands still
// for it. Browsers paint it all the same.

import type { Grenzen } from "../../programm";

/** Pixels of one picture, as in the viewer. */
const JE_BILD: Grenzen["bildpunkte"] = 120_000_000;
/** Pixels of all together that have far fewer bytes than a photograph, without the small ones. */
const LEERE_ZUSAMMEN: Grenzen["leereBildpunkte"] = 40_000_000;
const LEER_AB: Grenzen["leerAb"] = 100; // pixels for each byte
const KLEIN: Grenzen["kleinesBild"] = 1_000_000;
/** No picture's address has as many others in it. Each is read to its end, so that they take the square of their number. */
const INEINANDER = 20;

/** Drawings that repeat what repeats something in turn grow without end. */
export const WIEDERHOLER = ["use", "pattern", "marker", "mask"];
export const WIEDERHOLT = 10;
const WIEDERHOLUNG = new RegExp(`<(?:[\\w.-]+:)?(?:${WIEDERHOLER.join("|")})\\b`, "gi");

/** So many characters of Base64 hold what a picture says about itself. */
export const BILDANFANG: Grenzen["bildanfang"] = 349_528;
const MEIST_SCHON = 4000;

/** The bytes behind a data address' comma, or as many as are read; one character each. */
function inhalt(kopf: string, daten: string): string {
  const roh = daten.includes("%") ? unescape(daten) : daten;
  if (!/;\s*base64\s*$/i.test(kopf)) return roh;
  const rein = /^[A-Za-z0-9+/]*$/.test(roh) ? roh : roh.replace(/[^A-Za-z0-9+/]/g, "");
  return atob(rein.slice(0, rein.length - (rein.length % 4)));
}

/** How many pixels the picture has; 0 when it doesn't say so. */
export function bildpunkte(bytes: string): number {
  const zahl = (ab: number, stellen: number, grosseZuerst: boolean) => {
    let wert = 0;
    for (let i = 0; i < stellen; i++)
      wert = wert * 256 + (bytes.charCodeAt(ab + (grosseZuerst ? i : stellen - 1 - i)) || 0);
    return wert;
  };
  if (bytes.startsWith("\x89PNG")) return zahl(16, 4, true) * zahl(20, 4, true);
  if (bytes.startsWith("GIF8")) return zahl(6, 2, false) * zahl(8, 2, false);
  // Below zero: the lines stand from top to bottom.
  if (bytes.startsWith("BM")) return zahl(18, 4, false) * Math.abs(zahl(22, 4, false) | 0);
  if (bytes.startsWith("RIFF") && bytes.startsWith("WEBP", 8)) {
    if (bytes.startsWith("VP8X", 12)) return (zahl(24, 3, false) + 1) * (zahl(27, 3, false) + 1);
    if (bytes.startsWith("VP8 ", 12)) return (zahl(26, 2, false) & 0x3fff) * (zahl(28, 2, false) & 0x3fff);
    const beide = zahl(21, 4, false);
    return ((beide & 0x3fff) + 1) * (((beide >> 14) & 0x3fff) + 1);
  }
  if (!bytes.startsWith("\xff\xd8")) return 0;
  for (let i = 2; i < bytes.length && zahl(i, 1, true) === 0xff;) {
    const art = zahl(i + 1, 1, true);
    if (art === 0xff) i++;
    else if (art >= 0xc0 && art <= 0xcf && art !== 0xc4 && art !== 0xc8 && art !== 0xcc)
      return zahl(i + 5, 2, true) * zahl(i + 7, 2, true);
    else i += 2 + zahl(i + 2, 2, true);
  }
  return 0;
}

/** How many pixels the picture in a data address has; 0 when it doesn't say so. */
export function punkteIn(adresse: string): number {
  const komma = adresse.indexOf(",");
  let punkte = 0;
  for (const laenge of [MEIST_SCHON, BILDANFANG])
    punkte ||= bildpunkte(inhalt(adresse.slice(0, komma), adresse.slice(komma + 1, komma + 1 + laenge)));
  return punkte;
}

/** Tells for one text after the other whether the pictures in it are too much, with those before it. */
export function bombensucher(): (text: string) => boolean {
  let leere = 0;
  const zuViel = (adresse: string) => {
    const komma = adresse.indexOf(",");
    const kopf = adresse.slice(0, komma);
    // A drawing can hold pictures in turn, and write their addresses in many ways.
    if (/svg/i.test(kopf)) {
      const bild = inhalt(kopf, adresse.slice(komma + 1));
      return /data\s*:|&#|<!ENTITY|\\/i.test(bild) || (bild.match(WIEDERHOLUNG)?.length ?? 0) > WIEDERHOLT;
    }
    const punkte = punkteIn(adresse);
    if (punkte > KLEIN && punkte > LEER_AB * adresse.length) leere += punkte;
    return punkte > JE_BILD || leere > LEERE_ZUSAMMEN;
  };
  return (text) => {
    let ende = 0;
    let darin = 0;
    for (let i = text.indexOf(":"); i >= 0; i = text.indexOf(":", i + 1)) {
      if (!"aA\t\n\r".includes(text.charAt(i - 1))) continue; // most others are none
      const davor = text.slice(Math.max(0, i - 30), i).replace(/[\t\n\r]/g, "");
      if (!/data$/i.test(davor)) continue;
      if (i > ende) {
        ende = text.indexOf(")", i); // of a style's address
        if (ende < 0) ende = text.length;
        darin = 0;
      }
      if (++darin > INEINANDER || zuViel(text.slice(i + 1, ende))) return true;
    }
    return false;
  };
}

/** A style sheet as the browser reads it, where letters can be written as numbers. */
export const ohneUmschrift = (stil: string): string =>
  stil.includes("\\")
    ? stil.replace(/\\(?:([0-9a-f]{1,6})\s?|([^]))/gi, (_, nummer?: string, zeichen?: string) =>
        nummer ? String.fromCodePoint(Math.min(parseInt(nummer, 16), 0x10ffff)) : zeichen!,
      )
    : stil;
