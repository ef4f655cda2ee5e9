import type { Adresse } from "../typen";
import { schreibweisen } from "./wortsuche";

const ADRESSE = /[^\s([{][@＠﹫]\S|[@＠﹫]\s*[^\s.][^\s]*\.[\p{L}\p{N}]/u;

/** Longer ones would push the address out of sight. */
const LAENGSTER = 200;

/** What takes no room or leaves it empty; the last is a sign of Braille without dots. */
const UNSICHTBAR = /[\s\p{Default_Ignorable_Code_Point}\u2800]+/gu;

/** What turns the direction of writing: an address behind it would be read backwards, as somebody else's. */
export const UMKEHR = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/** The same for names that look the same. */
export const anblick = (name: string): string =>
  schreibweisen(name.normalize("NFKC").replace(UNSICHTBAR, ""))[1];

/** Other scripts have letters that look like ours: "В" of "Вernd" is Cyrillic. */
export const hatFremdeSchrift = (name: string): boolean => /(?!\p{Script=Latin})\p{L}/u.test(name);

/**
 * A name that may stand where an address could. None that is an address, or holds one: mail would seem to come from
 * there or to go there. The program decides the same way (src/core/namen.cpp).
 */
export function zeigbarerName(name: string | null | undefined): string | undefined {
  return name && name.length <= LAENGSTER && name.replace(UNSICHTBAR, "") && !ADRESSE.test(name)
    ? name.replace(UMKEHR, "")
    : undefined;
}

/** A name may hold what separates recipients, as in "Groß, Peter", and is in quotes then. */
export function mitName(name: string, adresse: string): string {
  const rein = name.replace(/[\s<>"]+/g, " ").trim();
  if (!rein) return adresse;
  return `${/[,;]/.test(rein) ? `"${rein}"` : rein} <${adresse}>`;
}

/** "Eva Marie Klein <eva@…>", as a recipient field reads it. */
export function alsEintrag({ name, email }: Adresse): string {
  const zeigbar = zeigbarerName(name);
  return zeigbar && zeigbar.trim().toLowerCase() !== email.toLowerCase() ? mitName(zeigbar, email) : email;
}
