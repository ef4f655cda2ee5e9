// Recipients as they are typed: "Name <address>" or a bare address.

import { zeigbarerName } from "../../grund/namen";
import { wortsuche } from "../../grund/wortsuche";
import type { Adresse } from "../../typen";

/** The names of address books may hold characters that separate recipients. */
export function alsEintrag({ name, email }: Adresse): string {
  const rein = zeigbarerName(name)
    ?.replace(/[,;<>"]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return rein && rein.toLowerCase() !== email.toLowerCase() ? `${rein} <${email}>` : email;
}

export function adresseVon(eintrag: string): string {
  return (/<([^<>]*)>\s*$/.exec(eintrag)?.[1] ?? eintrag).trim();
}

export function nameVon(eintrag: string): string {
  const name = /^(.*)<[^<>]*>\s*$/
    .exec(eintrag)?.[1]
    ?.trim()
    .replace(/^"(.*)"$/, "$1");
  return zeigbarerName(name) ?? adresseVon(eintrag);
}

export function istAdresse(eintrag: string): boolean {
  return /^[^\s@,]+@[^\s@,]+$/.test(adresseVon(eintrag));
}

/** Whoever typed this believes it to be a whole address: no suggestion takes its place unasked. */
export function wirktFertig(text: string): boolean {
  return /@[^\s@]+[.,][^\s@.,>]{2,}>?\s*$/.test(text);
}

/** A comma between recipients. In "max@firma,de" it is a slip for the dot. */
const KOMMA = /(?<!@[^\s@.,]*),|,(?=\s|$|[^\s,]*@)/;

/** A separator ends an entry, unless it may still be "Surname, First name" or a slip. */
export function istAbgeschlossen(text: string): boolean {
  return /[;\n]/.test(text) || (text.includes("@") && /(?<!@[^\s@.,]*),$|,\s+$/.test(text));
}

/**
 * Splits at commas, semicolons and line breaks. "Weidner, Jonas <j@x.de>" is one recipient:
 * a piece without an address belongs to the one after it.
 */
export function zerlege(text: string): string[] {
  const fertig: string[] = [];
  for (const stueck of text.split(/[;\n]/)) {
    let davor = "";
    for (const teil of stueck.split(KOMMA)) {
      const wort = teil.trim();
      if (!wort) continue;
      if (wort.includes("@")) {
        fertig.push(davor && wort.includes("<") ? `${davor} ${wort}`.replaceAll('"', "") : wort);
        if (davor && !wort.includes("<")) fertig.splice(-1, 0, davor);
        davor = "";
      } else {
        davor = davor ? `${davor} ${wort}` : wort;
      }
    }
    if (davor) fertig.push(davor);
  }
  return fertig;
}

/** "Jonas Weidner, Eva Lang": recipients for a line in which addresses would only take room. */
export function namenVon(text: string): string {
  return zerlege(text).map(nameVon).join(", ");
}

/** Adds entries whose address is not there yet. */
export function dazu(da: readonly string[], neue: readonly string[]): string[] {
  const alle = [...da];
  const bekannt = new Set(da.map((e) => adresseVon(e).toLowerCase()));
  for (const e of neue) {
    const a = adresseVon(e).toLowerCase();
    if (!bekannt.has(a)) alle.push(e);
    bekannt.add(a);
  }
  return alle;
}

/** Answers how to show an entry: the name alone, unless it is that of another address as well. */
export function beschrifter(adressen: readonly Adresse[]): (eintrag: string) => string {
  const adresseZu = new Map<string, string>();
  const mehrfach = new Set<string>();
  for (const a of adressen) {
    const name = nameVon(alsEintrag(a)).toLowerCase();
    const email = a.email.toLowerCase();
    if ((adresseZu.get(name) ?? email) !== email) mehrfach.add(name);
    adresseZu.set(name, email);
  }
  return (eintrag) => {
    const name = nameVon(eintrag);
    const email = adresseVon(eintrag);
    const bekannt = adresseZu.get(name.toLowerCase()) ?? email.toLowerCase();
    const eindeutig = !mehrfach.has(name.toLowerCase()) && bekannt === email.toLowerCase();
    return eindeutig || name === email ? name : `${name} <${email}>`;
  };
}

const VORSCHLAEGE = 8;

/** The addresses are sorted by use; those that begin with what was typed come first. */
export function schlageVor(alle: readonly Adresse[], text: string, schon: readonly string[]): Adresse[] {
  if (!/[^\s,]/.test(text)) return [];
  const sucht = wortsuche(text);
  const da = new Set(schon.map((e) => adresseVon(e).toLowerCase()));
  const vorn: Adresse[] = [];
  const hinten: Adresse[] = [];
  for (const a of alle) {
    const wo = sucht(`${a.name ?? ""} ${a.email}`);
    if (!wo || da.has(a.email.toLowerCase())) continue;
    (wo === "anfang" ? vorn : hinten).push(a);
    if (vorn.length === VORSCHLAEGE) break;
  }
  return [...vorn, ...hinten].slice(0, VORSCHLAEGE);
}
