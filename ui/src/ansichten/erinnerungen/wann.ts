import { mehrzahl } from "../../grund/text";
import { kurzzeit, mitternacht } from "../../grund/zeit";
import type { Erinnerung } from "../../typen";

const MINUTE = 60_000;

/** How long until an appointment begins, as somebody would say it. */
export function wann({ beginnMs, ganztaegig }: Erinnerung, jetzt: number): string {
  if (ganztaegig) {
    const tage = Math.round((mitternacht(beginnMs) - mitternacht(jetzt)) / 86_400_000);
    return `${tage === 0 ? "Heute" : tage === 1 ? "Morgen" : kurzzeit(beginnMs, jetzt)}, ganztägig`;
  }
  const minuten = Math.ceil((beginnMs - jetzt) / MINUTE);
  const uhr = kurzzeit(beginnMs, jetzt);
  if (minuten > 90)
    return `${mitternacht(beginnMs) === mitternacht(jetzt) ? "Heute" : "Morgen"} um ${uhr.slice(-5)}`;
  if (minuten > 0) return `In ${mehrzahl(minuten, "Minute", "Minuten")} · ${uhr}`;
  if (minuten > -1) return `Jetzt · ${uhr}`;
  return minuten > -60 ? `Seit ${mehrzahl(-minuten, "Minute", "Minuten")} · ${uhr}` : `Seit ${uhr}`;
}

/** What matters most comes first: what begins next or has just begun; whole days last. */
export function geordnet(liste: readonly Erinnerung[], jetzt: number): Erinnerung[] {
  return [...liste].sort(
    (a, b) =>
      Number(a.ganztaegig) - Number(b.ganztaegig) ||
      Math.abs(a.beginnMs - jetzt) - Math.abs(b.beginnMs - jetzt),
  );
}
