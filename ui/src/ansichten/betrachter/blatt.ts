// What a sheet of cells needs besides its look.

import type { Tabellenzeile, Zelle } from "../../typenDienste";

/** 0 → "A", 27 → "AB" */
export function buchstaben(spalte: number): string {
  const davor = Math.floor(spalte / 26) - 1;
  return (davor >= 0 ? buchstaben(davor) : "") + String.fromCharCode(65 + (spalte % 26));
}

const alsZahl = new Intl.NumberFormat("de-DE", { maximumSignificantDigits: 12, useGrouping: false });

/** The program hands numbers over as they are stored: "0.1500000000000001" */
export function zellentext(z: Zelle | null | undefined): string {
  if (!z?.zahl) return z?.text ?? "";
  const zahl = Number(z.text);
  return Number.isSafeInteger(zahl) || !Number.isFinite(zahl) ? z.text : alsZahl.format(zahl);
}

const KLEINSTE = 64;
const GROESSTE = 340;

/**
 * The widths of all columns, by the text of the first rows. One long text, such as a heading, widens none: it
 * goes on over the empty cells beside it.
 */
export function spaltenbreiten(zeilen: readonly Tabellenzeile[]): number[] {
  const laengen: number[][] = [];
  let anzahl = 0;
  for (const zeile of zeilen) anzahl = Math.max(anzahl, zeile.length);
  for (const zeile of zeilen.slice(0, 400))
    zeile.forEach((z, s) => {
      if (z?.text && (z.zahl || zeile[s + 1]?.text || s + 1 === anzahl))
        (laengen[s] ??= []).push(z.text.length);
    });
  return Array.from({ length: anzahl }, (_, s) => {
    // The names of the columns stand in one of the first rows.
    const namen = zeilen.slice(0, 8).map((z) => Math.min(24, z[s + 1]?.text ? (z[s]?.text.length ?? 0) : 0));
    const sortiert = (laengen[s] ?? []).sort((a, b) => a - b);
    const meiste = sortiert[Math.floor(sortiert.length * 0.97)] ?? 0;
    return Math.min(GROESSTE, Math.max(KLEINSTE, Math.round(Math.max(meiste, ...namen) * 7.2) + 16));
  });
}

/** Both corners belong to it; either may come first. */
export interface Bereich {
  z0: number;
  s0: number;
  z1: number;
  s1: number;
}

/** The cells as other programs take them from the clipboard. */
export function tabelleAus(zeilen: readonly Tabellenzeile[], b: Bereich): string {
  const ab = Math.min(b.s0, b.s1);
  const bis = Math.max(b.s0, b.s1);
  const feld = (text: string) => (/[\t\n"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text);
  return zeilen
    .slice(Math.min(b.z0, b.z1), Math.max(b.z0, b.z1) + 1)
    .map((zeile) =>
      Array.from({ length: bis - ab + 1 }, (_, i) => feld(zellentext(zeile[ab + i]))).join("\t"),
    )
    .join("\n");
}
