// Days as numbers: how many there are since 1 January 1970, whatever the clocks do. An all-day
// appointment lies on UTC midnights, so its day is the number itself; every other one lies on the
// day that the wall clock here shows.

import { TAG_MS, tagesform, uhrzeit } from "../../grund/zeit";

export type Tag = number;

export const TAGESMINUTEN = 1440;

export function tagAus(jahr: number, monat: number, tag: number): Tag {
  return Date.UTC(jahr, monat, tag) / TAG_MS;
}

export function tagVon(ms: number): Tag {
  const d = new Date(ms);
  return tagAus(d.getFullYear(), d.getMonth(), d.getDate());
}

export function heute(): Tag {
  return tagVon(Date.now());
}

/** What the wall clock shows, in minutes since midnight. */
export function minuteVon(ms: number): number {
  const d = new Date(ms);
  return d.getHours() * 60 + d.getMinutes();
}

/** The moment at which the wall clock here shows this; a time that a clock change skips is an hour later. */
export function zeitpunkt(tag: Tag, minute = 0): number {
  const d = new Date(tag * TAG_MS);
  return new Date(d.getUTCFullYear(), d.getUTCMonth(), d.getUTCDate(), 0, minute).getTime();
}

/**
 * From one time of the wall clock to another. What begins in the hour that a clock change skips begins an hour later,
 * and lasts as long as it would otherwise.
 */
export function spanne(von: Tag, ab: number, bis: Tag, ende: number): { beginnMs: number; endeMs: number } {
  const beginnMs = zeitpunkt(von, ab);
  const uebersprungen = minutentext(minuteVon(beginnMs)) !== minutentext(ab);
  const laenge = (bis - von) * TAGESMINUTEN + ende - ab;
  return { beginnMs, endeMs: uebersprungen ? beginnMs + laenge * 60_000 : zeitpunkt(bis, ende) };
}

/** Monday is 0. */
export function wochentag(tag: Tag): number {
  return (((tag + 3) % 7) + 7) % 7;
}

export function montag(tag: Tag): Tag {
  return tag - wochentag(tag);
}

/** The week's number as calendars here count: week 1 has the year's first Thursday. */
export function kalenderwoche(tag: Tag): number {
  const donnerstag = montag(tag) + 3;
  const jahr = new Date(donnerstag * TAG_MS).getUTCFullYear();
  return Math.floor((donnerstag - tagAus(jahr, 0, 1)) / 7) + 1;
}

export function monatsanfang(tag: Tag): Tag {
  return tag - new Date(tag * TAG_MS).getUTCDate() + 1;
}

/** The same day in another month; the 31st becomes the last day of a shorter one. */
export function plusMonate(tag: Tag, monate: number): Tag {
  const d = new Date(tag * TAG_MS);
  const ziel = tagAus(d.getUTCFullYear(), d.getUTCMonth() + monate, 1);
  const letzter = tagAus(d.getUTCFullYear(), d.getUTCMonth() + monate + 1, 1) - 1;
  return Math.min(ziel + d.getUTCDate() - 1, letzter);
}

const formen = new Map<string, ReturnType<typeof tagesform>>();

/** A day in German: `tagtext(tag, { weekday: "long" })`. */
export function tagtext(tag: Tag, form: Intl.DateTimeFormatOptions): string {
  const name = JSON.stringify(form);
  let f = formen.get(name);
  if (!f) formen.set(name, (f = tagesform(form)));
  return f.format(tag * TAG_MS);
}

/** 615 → "10:15" */
export function minutentext(minute: number): string {
  const m = ((minute % TAGESMINUTEN) + TAGESMINUTEN) % TAGESMINUTEN;
  return `${String(Math.floor(m / 60)).padStart(2, "0")}:${String(m % 60).padStart(2, "0")}`;
}

interface Zeitraum {
  beginnMs: number;
  endeMs: number;
  ganztaegig: boolean;
}

/** First and last day that an appointment touches. One that ends at midnight does not touch the next day. */
export function tageVon({ beginnMs, endeMs, ganztaegig }: Zeitraum): [Tag, Tag] {
  if (ganztaegig) {
    const erster = Math.floor(beginnMs / TAG_MS);
    return [erster, Math.max(erster, Math.ceil(endeMs / TAG_MS) - 1)];
  }
  const erster = tagVon(beginnMs);
  return [erster, Math.max(erster, tagVon(endeMs - 1))];
}

/** Whether an appointment belongs in the row above the hours. */
export function istBalken(t: Zeitraum): boolean {
  return t.ganztaegig || t.endeMs - t.beginnMs >= TAG_MS;
}

/** A whole day is over when it ends here. */
export function istVorbei(t: Zeitraum, jetzt: number): boolean {
  return t.ganztaegig ? tageVon(t)[1] < tagVon(jetzt) : t.endeMs <= jetzt;
}

/** Shifts by days and minutes on the wall clock, so that 9:00 stays 9:00 across a clock change. */
export function verschoben<T extends Zeitraum>(t: T, tage: number, minuten: number): T {
  if (t.ganztaegig) return { ...t, beginnMs: t.beginnMs + tage * TAG_MS, endeMs: t.endeMs + tage * TAG_MS };
  const [von, bis] = [tagVon(t.beginnMs) + tage, tagVon(t.endeMs) + tage];
  const sekunden = (ms: number) => ms % 60_000;
  const neu = spanne(von, minuteVon(t.beginnMs) + minuten, bis, minuteVon(t.endeMs) + minuten);
  const beginnMs = neu.beginnMs + sekunden(t.beginnMs);
  const endeMs = neu.endeMs + sekunden(t.endeMs);
  // The hour that comes twice could turn a short appointment around.
  return { ...t, beginnMs, endeMs: endeMs > beginnMs ? endeMs : beginnMs + (t.endeMs - t.beginnMs) };
}

const langerTag = { weekday: "long", day: "numeric", month: "long" } as const;

/** "Montag, 3. Februar, 10:00 bis 11:00" */
export function zeitraum(t: Zeitraum): string {
  const [erster, letzter] = tageVon(t);
  const von = tagtext(erster, langerTag);
  // Without the year it would seem to end before it begins.
  const bis = tagtext(letzter, letzter - erster < 300 ? langerTag : { ...langerTag, year: "numeric" });
  if (t.ganztaegig) return erster === letzter ? `${von}, ganztägig` : `${von} bis ${bis}, ganztägig`;
  if (erster === letzter) return `${von}, ${uhrzeit(t.beginnMs)} bis ${uhrzeit(t.endeMs)}`;
  return `${von}, ${uhrzeit(t.beginnMs)} bis ${bis}, ${uhrzeit(t.endeMs)}`;
}
