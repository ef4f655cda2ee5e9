// Which calendars are shown.

import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";

const PLATZ = "kalender.aus";

/** Addresses whose calendar is not. */
export const ausgeblendet = speicher<readonly string[]>(liesSeite(PLATZ, []));

export function blende(adresse: string, an: boolean): void {
  ausgeblendet.setze((aus) => [...aus.filter((a) => a !== adresse), ...(an ? [] : [adresse])]);
  merkeSeite(PLATZ, ausgeblendet.lies());
}
