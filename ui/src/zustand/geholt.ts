// Accounts whose calendar has been fetched at least once: until then an empty day is no free day.

import { liesSeite, merkeSeite } from "../grund/seitenspeicher";
import { speicher } from "../grund/speicher";
import { postfaecher } from "./postfach";

const SCHLUESSEL = "kalender.geholt";

export const geholteKalender = speicher<readonly string[]>(liesSeite(SCHLUESSEL, []));

/** `klagen`: what went wrong in fetching the account's appointments, contacts, tasks and notes. */
export function merkeGeholt(konto: string, klagen: readonly string[]): void {
  if (geholteKalender.lies().includes(konto) || klagen.some((k) => k.startsWith("Termin"))) return;
  const da = postfaecher.lies().konten?.map((k) => k.adresse) ?? [];
  geholteKalender.setze((alle) => [...alle.filter((a) => da.includes(a)), konto]);
  merkeSeite(SCHLUESSEL, geholteKalender.lies());
}
