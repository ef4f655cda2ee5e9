// Repetition rules: the text that the program keeps, what the form edits, and how it reads in German.

import { aufzaehlung, mehrzahl } from "../../grund/text";
import { TAG_MS } from "../../grund/zeit";
import { montag, monatsanfang, plusMonate, tagtext, wochentag, type Tag } from "./tage";

export type Takt = "DAILY" | "WEEKLY" | "MONTHLY" | "YEARLY";

export interface Wiederholung {
  takt: Takt;
  jede: number;
  /** Monday is 0. Only for weeks; none means the day of the first date. */
  tage: readonly number[];
  ende: { art: "nie" } | { art: "anzahl"; anzahl: number } | { art: "bis"; tag: Tag };
  /** The day on which its weeks begin: others may have made it with weeks from Sunday on. */
  wochenbeginn?: number;
}

/** Rules name Sunday first. */
const KUERZEL = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];

export function alsRegel({ takt, jede, tage, ende, wochenbeginn }: Wiederholung): string {
  const teile = [`FREQ=${takt}`];
  if (jede > 1) teile.push(`INTERVAL=${jede}`);
  if (takt === "WEEKLY" && tage.length)
    teile.push(`BYDAY=${KUERZEL.filter((_, i) => tage.includes((i + 6) % 7)).join(",")}`);
  if (takt === "WEEKLY" && wochenbeginn) teile.push(`WKST=${KUERZEL[(wochenbeginn + 1) % 7]}`);
  if (ende.art === "anzahl") teile.push(`COUNT=${ende.anzahl}`);
  // Providers keep the last day, not a moment: the end of that day in UTC names it everywhere.
  if (ende.art === "bis")
    teile.push(`UNTIL=${new Date(ende.tag * TAG_MS).toISOString().slice(0, 10).replaceAll("-", "")}T235959Z`);
  return teile.join(";");
}

/** Null for rules that the form cannot show. */
export function ausRegel(text: string): Wiederholung | null {
  const teile = new Map(
    text
      .trim()
      .toUpperCase()
      .replace(/^RRULE:/, "")
      .split(";")
      .filter(Boolean)
      .map((t) => [t.slice(0, t.indexOf("=")), t.slice(t.indexOf("=") + 1)] as const),
  );
  const takt = teile.get("FREQ");
  if (takt !== "DAILY" && takt !== "WEEKLY" && takt !== "MONTHLY" && takt !== "YEARLY") return null;
  const tage = (teile.get("BYDAY")?.split(",") ?? []).map((k) => KUERZEL.indexOf(k));
  if (tage.includes(-1) || (tage.length && takt !== "WEEKLY")) return null;
  for (const name of teile.keys())
    if (!["FREQ", "INTERVAL", "BYDAY", "COUNT", "UNTIL", "WKST"].includes(name)) return null;
  const bis = /^(\d{4})(\d\d)(\d\d)/.exec(teile.get("UNTIL") ?? "");
  const anzahl = Number(teile.get("COUNT"));
  const wochenbeginn = KUERZEL.indexOf(teile.get("WKST") ?? "MO");
  if (wochenbeginn < 0) return null;
  return {
    takt,
    jede: Math.max(1, Number(teile.get("INTERVAL")) || 1),
    tage: tage.map((i) => (i + 6) % 7).sort(),
    ende: bis
      ? { art: "bis", tag: Date.UTC(Number(bis[1]), Number(bis[2]) - 1, Number(bis[3])) / TAG_MS }
      : anzahl
        ? { art: "anzahl", anzahl }
        : { art: "nie" },
    wochenbeginn: (wochenbeginn + 6) % 7,
  };
}

export const WOCHENTAGE = [
  ["Mo", "Montag"],
  ["Di", "Dienstag"],
  ["Mi", "Mittwoch"],
  ["Do", "Donnerstag"],
  ["Fr", "Freitag"],
  ["Sa", "Samstag"],
  ["So", "Sonntag"],
] as const;

/** "Jede 2. Woche am Montag und Mittwoch, bis 31.12.2026" */
export function beschreibe({ takt, jede, tage, ende }: Wiederholung, beginn: Tag): string {
  const an = tage.length ? tage : [wochentag(beginn)];
  const werktags = an.length === 5 && an.every((t) => t < 5);
  const rhythmus = {
    DAILY: jede > 1 ? `Jeden ${jede}. Tag` : "Jeden Tag",
    WEEKLY: jede > 1 ? `Jede ${jede}. Woche` : "Jede Woche",
    MONTHLY: jede > 1 ? `Jeden ${jede}. Monat` : "Jeden Monat",
    YEARLY: jede > 1 ? `Jedes ${jede}. Jahr` : "Jedes Jahr",
  }[takt];
  const wann = {
    DAILY: "",
    WEEKLY: werktags ? " von Montag bis Freitag" : ` am ${aufzaehlung(an.map((t) => WOCHENTAGE[t]![1]))}`,
    MONTHLY: ` am ${tagtext(beginn, { day: "numeric" })}.`,
    YEARLY: ` am ${tagtext(beginn, { day: "numeric", month: "long" })}`,
  }[takt];
  const schluss =
    ende.art === "anzahl"
      ? `, ${mehrzahl(ende.anzahl, "Termin", "Termine")}`
      : ende.art === "bis"
        ? `, bis ${tagtext(ende.tag, { day: "2-digit", month: "2-digit", year: "numeric" })}`
        : "";
  return rhythmus + wann + schluss;
}

/** The days of a series within a range. A month without a 31st has the date on its last day. */
export function tageDerSerie(w: Wiederholung, beginn: Tag, von: Tag, bis: Tag): Tag[] {
  const wochentage = w.tage.length ? w.tage : [wochentag(beginn)];
  const letzter = w.ende.art === "bis" ? Math.min(bis, w.ende.tag) : bis;
  const hoechstens = w.ende.art === "anzahl" ? w.ende.anzahl : Infinity;
  /** How many days after the beginning of its week. */
  const stelle = (tag: number) => (tag - (w.wochenbeginn ?? 0) + 7) % 7;
  const erste = wochentage.map((t) => beginn - stelle(wochentag(beginn)) + stelle(t)).sort((a, b) => a - b);
  const runde = (n: number): Tag[] =>
    ({
      DAILY: () => [beginn + n * w.jede],
      WEEKLY: () => erste.map((t) => t + n * w.jede * 7),
      MONTHLY: () => [plusMonate(beginn, n * w.jede)],
      YEARLY: () => [plusMonate(beginn, 12 * n * w.jede)],
    })[w.takt]();
  const tage: Tag[] = [];
  let gezaehlt = 0;
  for (let n = 0; ; n++)
    for (const tag of runde(n)) {
      if (tag < beginn) continue;
      if (tag > letzter || gezaehlt++ >= hoechstens) return tage;
      if (tag >= von) tage.push(tag);
    }
}

/**
 * The number of dates that a series still has when it goes on from a later day. Where each week, month or year has one,
 * that of the first one goes along.
 */
export function uebrige(w: Wiederholung, beginn: Tag, ab: Tag): number {
  const anzahl = w.ende.art === "anzahl" ? w.ende.anzahl : 0;
  const runde = {
    DAILY: (tag: Tag) => tag,
    WEEKLY: w.tage.length > 1 ? (tag: Tag) => tag : montag,
    MONTHLY: monatsanfang,
    YEARLY: (tag: Tag) => new Date(tag * TAG_MS).getUTCFullYear(),
  }[w.takt];
  const alle = anzahl ? tageDerSerie(w, beginn, beginn, Infinity) : [];
  return alle.filter((tag) => runde(tag) >= runde(ab)).length || anzahl;
}
