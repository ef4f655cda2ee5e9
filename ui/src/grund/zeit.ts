// German dates. Everything is local time, except all-day appointments and due
// dates of tasks: these lie on UTC midnights and have functions of their own.

import { useEffect, useState } from "react";

const winter = Date.UTC(2025, 0);
const sommer = Date.UTC(2025, 6);

/** As Intl.DateTimeFormat for local time. That keeps the zone it began with, and people travel with the window open. */
export function ortsform(form: Intl.DateTimeFormatOptions) {
  let zone = "";
  let hier: Intl.DateTimeFormat;
  return {
    format(ms: number): string {
      const jetzt = `${new Date(winter).getTimezoneOffset()} ${new Date(sommer).getTimezoneOffset()}`;
      if (jetzt !== zone) hier = new Intl.DateTimeFormat("de-DE", form);
      zone = jetzt;
      return hier.format(ms);
    },
  };
}

/** The same for days that lie on UTC midnights. To make a form takes the engine long, so each waits until it is needed. */
export function tagesform(form: Intl.DateTimeFormatOptions) {
  let fertig: Intl.DateTimeFormat | undefined;
  return {
    format: (ms: number): string =>
      (fertig ??= new Intl.DateTimeFormat("de-DE", { ...form, timeZone: "UTC" })).format(ms),
  };
}

const uhr = ortsform({ hour: "2-digit", minute: "2-digit" });
const wochentag = ortsform({ weekday: "short" });
const tag = ortsform({ day: "2-digit", month: "2-digit", year: "numeric" });
const lang = ortsform({
  weekday: "long",
  day: "numeric",
  month: "long",
  year: "numeric",
});
const tagUtc = tagesform({
  weekday: "short",
  day: "2-digit",
  month: "2-digit",
  year: "numeric",
});

export const TAG_MS = 86_400_000;

export function uhrzeit(ms: number): string {
  return uhr.format(ms);
}

/** "Montag, 3. Februar 2026 um 14:05" */
export function vollesDatum(ms: number): string {
  return `${lang.format(ms)} um ${uhr.format(ms)}`;
}

/** The midnight here with which the day begins, or one `tage` later: a day can have 23 or 25 hours. */
export function mitternacht(ms: number, tage = 0): number {
  const d = new Date(ms);
  if (tage) d.setDate(d.getDate() + tage);
  return d.setHours(0, 0, 0, 0);
}

function montag(ms: number): number {
  return mitternacht(ms, -((new Date(ms).getDay() + 6) % 7));
}

/** Today "14:05", this week "Mo 14:05", else "03.02.2026". */
export function kurzzeit(ms: number, jetzt = Date.now()): string {
  if (mitternacht(ms) === mitternacht(jetzt)) return uhr.format(ms);
  if (montag(ms) === montag(jetzt)) return `${wochentag.format(ms).replace(".", "")} ${uhr.format(ms)}`;
  return tag.format(ms);
}

/** The same where there is room: never without the time of day. */
export function langzeit(ms: number): string {
  const kurz = kurzzeit(ms);
  return kurz.includes(":") ? kurz : `${kurz}, ${uhr.format(ms)}`;
}

/** Midnight of the present day; a window that stays open overnight notices the next one. */
export function useHeute(): number {
  const [heute, setHeute] = useState(() => mitternacht(Date.now()));
  useEffect(() => {
    // Everywhere days begin with a quarter of an hour. In between nobody asks for the local time, which is costly.
    const viertel = () => Math.floor(Date.now() / 900_000);
    let bisher = viertel();
    setHeute(mitternacht(Date.now()));
    const uhr = setInterval(() => {
      if (viertel() === bisher) return;
      bisher = viertel();
      setHeute(mitternacht(Date.now()));
    }, 30_000);
    return () => clearInterval(uhr);
  }, []);
  return heute;
}

/** "Montag, 3. Februar 2026 um 14:05–15:00". All-day appointments lie on UTC midnights. */
export function zeitraum(start: number, ende: number | null): string {
  const bis = ende ?? start;
  if (start % TAG_MS === 0 && bis % TAG_MS === 0 && bis > start) {
    const letzter = bis - TAG_MS;
    return letzter > start ? `${utcTag(start)}–${utcTag(letzter)}` : `${utcTag(start)}, ganztägig`;
  }
  if (bis <= start) return vollesDatum(start);
  return `${vollesDatum(start)}–${mitternacht(start) === mitternacht(bis) ? uhrzeit(bis) : vollesDatum(bis)}`;
}

const monat = ortsform({ month: "long" });
const tagname = ortsform({ weekday: "long" });

/** Under which heading something stands in a list by time: "Gestern", "Mittwoch", "Letzte Woche", "März 2025". */
export function zeitgruppe(ms: number, jetzt = Date.now()): { name: string; ab: number } {
  const heute = mitternacht(jetzt);
  const morgen = mitternacht(jetzt, 1);
  if (ms >= morgen) return { name: "Demnächst", ab: morgen };
  if (ms >= heute) return { name: "Heute", ab: heute };
  const gestern = mitternacht(jetzt, -1);
  if (ms >= gestern) return { name: "Gestern", ab: gestern };
  const woche = montag(jetzt);
  if (ms >= woche) return { name: tagname.format(ms), ab: mitternacht(ms) };
  const letzte = mitternacht(woche, -7);
  if (ms >= letzte) return { name: "Letzte Woche", ab: letzte };
  const d = new Date(ms);
  const jahr = d.getFullYear() === new Date(jetzt).getFullYear() ? "" : ` ${d.getFullYear()}`;
  return { name: monat.format(ms) + jahr, ab: new Date(d.getFullYear(), d.getMonth(), 1).getTime() };
}

/** The day of an all-day appointment or a due date: "Mo., 03.02.2026". */
export function utcTag(ms: number): string {
  return tagUtc.format(ms);
}

/** The midnight here with which a day begins that is given as UTC midnight, or one `tage` later. */
export function tagesbeginn(tag: number | null, tage = 0): number | null {
  if (tag === null) return null;
  const d = new Date(tag);
  return new Date(d.getUTCFullYear(), d.getUTCMonth(), d.getUTCDate() + tage).getTime();
}

/** "3 min 20 s" */
export function dauer(ms: number): string {
  const s = Math.max(1, Math.round(ms / 1000));
  if (s < 60) return `${s} s`;
  const min = Math.floor(s / 60);
  if (min < 60) return s % 60 ? `${min} min ${s % 60} s` : `${min} min`;
  return `${Math.floor(min / 60)} h ${min % 60} min`;
}
