// Days beyond what was ever fetched: that nothing stands there doesn't mean that they are free.

import { tagtext, type Tag } from "./tage";

/** So much is fetched each time, from the present moment on, and what has become old stays here. */
const TAGE_ZURUECK = 31;
const TAGE_VORAUS = 366;

/**
 * `geholt`: the days on which calendars were fetched first. That an appointment stands there tells nothing: it may
 * have been entered here.
 */
export function nieGeholt(tage: readonly Tag[], heute: Tag, geholt: readonly Tag[]): Tag[] {
  // Of several calendars the last one decides: a day without its appointments is not free.
  const alleSeit = geholt.length ? Math.max(...geholt) : heute;
  const bekanntSeit = alleSeit - TAGE_ZURUECK + 1;
  return tage.filter((t) => t < bekanntSeit || t >= heute + TAGE_VORAUS);
}

export function ohneAbgleich(unbekannt: readonly Tag[], tage: readonly Tag[]): string {
  if (unbekannt.length === tage.length) return "Für diese Zeit ist nichts abgeglichen.";
  const tag = (t: Tag) => tagtext(t, { day: "numeric", month: "long" });
  return unbekannt[0] === tage[0]
    ? `Bis ${tag(unbekannt.at(-1)!)} ist nichts abgeglichen.`
    : `Ab ${tag(unbekannt[0]!)} ist nichts abgeglichen.`;
}
