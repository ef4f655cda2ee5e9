// Recipients as they are typed: "Name <address>" or a bare address.

import { alsEintrag, anblick, hatFremdeSchrift, mitName, UMKEHR, zeigbarerName } from "../../grund/namen";
import { schreibweisen, wortsuche } from "../../grund/wortsuche";
import type { Adresse, BekannteAdresse } from "../../typen";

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
  return /^[^\s@,"']+@[^\s@,."']+(?:\.[^\s@,."']+)*$/.test(adresseVon(eintrag));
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

/** A name in quotes, before its address. */
const IN_ANFUEHRUNG = /"([^"\n]*)"(?=\s*<)/g;

/** A row of a copied table is one recipient, with the name from the cells beside the address. */
function ausSpalten(zeile: string): string {
  const zellen = zeile.split("\t").map((zelle) => zelle.trim());
  const [adresse = "", ...weitere] = zellen.filter((zelle) => zelle.includes("@"));
  if (!istAdresse(adresse) || weitere.length) return zeile;
  const namen = zellen.filter((zelle) => zelle !== adresse && /^\D+$/.test(zelle));
  return adresse.includes("<") ? adresse : mitName(namen.join(" "), adresse);
}

/**
 * Splits at commas, semicolons and line breaks. "Weidner, Jonas <j@x.de>" is one recipient:
 * a piece without an address belongs to the one after it.
 */
export function zerlege(text: string): string[] {
  const fertig: string[] = [];
  const namen: string[] = [];
  const ohneNamen = text
    .replace(UMKEHR, "")
    .replace(/(["'])([^\s"'<>@,;]+@[^\s"'<>@,;]+)\1(?!\s*<)/g, "$2") // as tables write it
    .replace(/.*\t.*/g, ausSpalten)
    .replace(IN_ANFUEHRUNG, (_, name: string) => `\0${namen.push(name) - 1}\0`);
  const ganz = (stueck: string) => stueck.replace(/\0(\d+)\0/g, (_, i: string) => namen[Number(i)]!);
  for (const stueck of ohneNamen.split(/[;\n]/)) {
    let davor = "";
    for (const teil of stueck.split(KOMMA)) {
      const wort = teil.trim().replace(/^mailto:([^?]*).*/i, "$1");
      if (!wort) continue;
      if (wort.includes("@")) {
        const [, name = "", adresse] = /^([^<]*)<([^<>]*)>$/.exec(wort) ?? [];
        if (adresse)
          fertig.push(mitName(ganz(davor && name.trim() ? `${davor}, ${name}` : davor + name), adresse));
        else {
          if (davor) fertig.push(davor);
          const worte = wort.split(/\s+/); // as the cells of a table are copied
          fertig.push(...(worte.every(istAdresse) ? worte : [wort]));
        }
        davor = "";
      } else {
        davor = davor ? `${davor}, ${wort}` : wort;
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

/** What a name looks like, also to whoever overlooks a comma. */
const vergleichsbild = (name: string): string => anblick(name.replace(/[,;<>"]/g, ""));

/** By what a name looks like in an entry, whom the user knows by it; "" where others have it as well. */
const namensbuecher = new WeakMap<readonly BekannteAdresse[], Map<string, string>>();
function namensbuch(adressen: readonly BekannteAdresse[]): Map<string, string> {
  let buch = namensbuecher.get(adressen);
  if (buch) return buch;
  buch = new Map();
  for (const { name, email, vertraut } of adressen) {
    if (!name) continue;
    const bild = vergleichsbild(name);
    buch.set(bild, vertraut && !buch.has(bild) ? email.toLowerCase() : "");
  }
  namensbuecher.set(adressen, buch);
  return buch;
}

/**
 * An entry's name alone, where the user knows that person by it and nobody else has one that looks like it. Any other
 * name may have come with a link, a message or another program, which call people what they like.
 */
export function beschriftung(eintrag: string, adressen: readonly BekannteAdresse[]): string {
  const name = nameVon(eintrag);
  const email = adresseVon(eintrag);
  if (name === email) return name;
  const bekannt = namensbuch(adressen).get(vergleichsbild(name)) === email.toLowerCase();
  return bekannt && !hatFremdeSchrift(name) ? name : `${name} <${email}>`;
}

const VORSCHLAEGE = 8;

/** "Müller, Jan" and "jan mueller" are one name. */
const namensworte = (name: string) =>
  schreibweisen(name).map((n) => (n.match(/[^\s,]+/g) ?? []).sort().join(" "));

/** The addresses are sorted by use; those that begin with what was typed come first, and who has just this name. */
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
  const getippt = namensworte(text);
  const heisstSo = ({ name }: Adresse) => namensworte(name ?? "").some((n, i) => n === getippt[i]);
  return [...vorn.filter(heisstSo), ...vorn.filter((a) => !heisstSo(a)), ...hinten].slice(0, VORSCHLAEGE);
}

/** Whether this first suggestion is taken without a choice. Who types "Anna" doesn't mean Hanna. */
export function istGemeint(text: string, erste?: Adresse): boolean {
  return !wirktFertig(text) && !!erste && wortsuche(text)(`${erste.name ?? ""} ${erste.email}`) === "anfang";
}

/**
 * Whether a comma behind what was typed takes the suggestion. In "Surname, First name" it belongs to the name, and in an
 * address it may be a slip for the dot.
 */
export function endetAmKomma(alle: readonly Adresse[], vorschlag: Adresse, text: string): boolean {
  const getippt = schreibweisen(text.trim());
  const beginnt = ({ name }: Adresse, danach = "") =>
    schreibweisen(name ?? "").some((n, i) => n.startsWith(getippt[i]! + danach));
  return !text.includes("@") && beginnt(vorschlag) && !alle.some((a) => beginnt(a, ","));
}

/** For whoever was faster than the addresses: the suggestion that would have stood first. */
export function ergaenzt(alle: readonly Adresse[], eintrag: string): string {
  const [erste] = schlageVor(alle, eintrag, []);
  return erste && istGemeint(eintrag, erste) ? alsEintrag(erste) : eintrag;
}
