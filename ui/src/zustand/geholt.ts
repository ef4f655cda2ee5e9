// Accounts whose calendar has been fetched at least once: until then an empty day is no free day.

import { liesSeite, merkeSeite } from "../grund/seitenspeicher";
import { speicher } from "../grund/speicher";
import { postfaecher } from "./postfach";

const SCHLUESSEL = "kalender.geholt";

export const geholteKalender = speicher<readonly string[]>(liesSeite(SCHLUESSEL, []));

function setze(konten: readonly string[]): void {
  geholteKalender.setze(konten);
  merkeSeite(SCHLUESSEL, konten);
}

// An account that is removed and connected again starts anew.
postfaecher.horche(() => {
  const da = postfaecher.lies().konten?.map((k) => k.adresse);
  const alle = geholteKalender.lies();
  if (da && !alle.every((a) => da.includes(a))) setze(alle.filter((a) => da.includes(a)));
});

/** `klagen`: what went wrong in fetching the account's appointments, contacts, tasks and notes. */
export function merkeGeholt(konto: string, klagen: readonly string[]): void {
  const alle = geholteKalender.lies();
  if (!alle.includes(konto) && !klagen.some((k) => k.startsWith("Termin"))) setze([...alle, konto]);
}
