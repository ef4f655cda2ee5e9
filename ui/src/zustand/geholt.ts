// Since when each account's calendar has been fetched: until then an empty day is no free day.

import { liesSeite, merkeSeite } from "../grund/seitenspeicher";
import { speicher } from "../grund/speicher";
import { postfaecher } from "./postfach";

const SCHLUESSEL = "kalender.geholt";

/** When the account's appointments came for the first time. */
type Geholt = Readonly<Record<string, number>>;

export const geholteKalender = speicher<Geholt>(liesSeite(SCHLUESSEL, {}));

function setze(neu: Geholt): void {
  geholteKalender.setze(neu);
  merkeSeite(SCHLUESSEL, neu);
}

// An account that is removed and connected again starts anew.
postfaecher.horche(() => {
  const da = postfaecher.lies().konten?.map((k) => k.adresse);
  const alle = Object.entries(geholteKalender.lies());
  const bleibt = da && alle.filter(([konto]) => da.includes(konto));
  if (bleibt && bleibt.length < alle.length) setze(Object.fromEntries(bleibt));
});

/** The account's appointments have come. */
export function merkeGeholt(konto: string): void {
  const alle = geholteKalender.lies();
  if (!(konto in alle)) setze({ ...alle, [konto]: Date.now() });
}
