// Days as people type and read them, due dates first of all. They are UTC midnights of the day that is meant;
// "today" is the user's own day.

import { TAG_MS, tagesform } from "./zeit";

export function heute(jetzt = Date.now()): number {
  const d = new Date(jetzt);
  return Date.UTC(d.getFullYear(), d.getMonth(), d.getDate());
}

const WOCHENTAGE = ["sonntag", "montag", "dienstag", "mittwoch", "donnerstag", "freitag", "samstag"];
const MONATE = [
  "januar",
  "februar",
  "märz",
  "april",
  "mai",
  "juni",
  "juli",
  "august",
  "september",
  "oktober",
  "november",
  "dezember",
];

/** The index of the word that begins like this, when there is but one; "sonnabend" is a Saturday, too. */
function beginntWie(worte: readonly string[], anfang: string, mindestens: number): number {
  if (anfang.length < mindestens) return -1;
  const passende = worte.filter((w) => w.startsWith(anfang));
  return passende.length === 1 ? worte.indexOf(passende[0]!) : -1;
}

function wochentag(wort: string): number {
  return wort === "sonnabend" ? 6 : beginntWie(WOCHENTAGE, wort, 2);
}

/** Where a day without a year lies: 1 from today on, -1 up to today. */
export type Richtung = 1 | -1;

/** The day in `monat` (from 0); without a year the nearest one. */
function amTag(
  tag: number,
  monat: number,
  jahr: number | undefined,
  ab: number,
  richtung: Richtung,
): number | null {
  const dieses = new Date(ab).getUTCFullYear();
  // 29 February may be years away.
  for (let i = 0; i <= (jahr === undefined ? 8 : 0); i++) {
    const ms = Date.UTC((jahr ?? dieses) + i * richtung, monat, tag);
    const d = new Date(ms);
    const passt = jahr !== undefined || (ms - ab) * richtung >= 0;
    if (d.getUTCMonth() === monat && d.getUTCDate() === tag && passt) return ms;
  }
  return null;
}

/** The same day of the nearest month that has it. */
function amMonatstag(tag: number, ab: number, richtung: Richtung): number | null {
  const [jahr, monat] = [new Date(ab).getUTCFullYear(), new Date(ab).getUTCMonth()];
  for (let i = 0; i < 3; i++) {
    const ms = Date.UTC(jahr, monat + i * richtung, tag);
    if ((ms - ab) * richtung >= 0 && new Date(ms).getUTCDate() === tag) return ms;
  }
  return null;
}

function jahrAus(text: string | undefined): number | undefined {
  if (!text) return undefined;
  return text.length <= 2 ? 2000 + Number(text) : Number(text);
}

/** Reads "morgen", "fr", "24.12.", "3. märz", "in 2 wochen"; null when it is no date. */
export function fristAus(
  eingabe: string,
  jetzt = Date.now(),
  richtung: Richtung = 1,
  /** The day from which weekdays and dates without a year count, when it isn't today. */
  seit?: number,
): number | null {
  const text = eingabe
    .trim()
    .toLowerCase()
    .replace(/\s+/g, " ")
    // "Do, 24. Dez." is how the date is shown.
    .replace(/^\p{L}+\.?, (?=\d)/u, "");
  const ab = heute(jetzt);
  const nah = { heute: 0, morgen: 1, übermorgen: 2, uebermorgen: 2, gestern: -1, vorgestern: -2 }[text];
  if (nah !== undefined) return ab + nah * TAG_MS;
  const bezug = seit ?? ab;
  /** An end shortly before its beginning is a mistake to be pointed out, and not a day of next year. */
  const naheBei = (lies: (wohin: Richtung) => number | null) => {
    const [ms, davor] = [lies(richtung), seit === undefined ? null : lies(richtung === 1 ? -1 : 1)];
    return ms !== null && davor !== null && Math.abs(davor - bezug) < Math.abs(ms - bezug) ? davor : ms;
  };
  const hier = new Date(ab).getUTCDay();
  if (text === "nächste woche") return ab + ((8 - hier) % 7 || 7) * TAG_MS;

  const tag = wochentag(text.replace(/^(am|nächsten|kommenden|letzten) /, "").replace(/\.$/, ""));
  if (tag >= 0) {
    const tage = ((tag - new Date(bezug).getUTCDay()) * richtung + 7) % 7;
    // Who means today says so.
    return bezug + (tage || (seit === undefined ? 7 : 0)) * richtung * TAG_MS;
  }

  let m = /^(?:(?:in|vor) )?\+?(\d{1,3}) ?(t|tag|tage|tagen|w|woche|wochen)$/.exec(text);
  const zurueck = text.startsWith("vor ") ? -1 : text.startsWith("in ") ? 1 : richtung;
  if (m) return ab + zurueck * Number(m[1]) * (m[2]!.startsWith("w") ? 7 : 1) * TAG_MS;

  m = /^(\d{1,2})\.(?: ?(\d{1,2})(?:\.(?: ?(\d{4}|\d{2}))?)?)?$/.exec(text);
  if (m) {
    const [nummer, monat, jahr] = [Number(m[1]), Number(m[2]) - 1, jahrAus(m[3])];
    return naheBei((r) =>
      monat >= 0 ? amTag(nummer, monat, jahr, bezug, r) : amMonatstag(nummer, bezug, r),
    );
  }
  m = /^(\d{1,2})\.? (\p{L}+)\.?(?: (\d{4}))?$/u.exec(text);
  const monat = m ? beginntWie(MONATE, m[2]!, 3) : -1;
  if (m && monat >= 0) {
    const [nummer, jahr] = [Number(m[1]), jahrAus(m[3])];
    return naheBei((r) => amTag(nummer, monat, jahr, bezug, r));
  }
  m = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text);
  return m ? amTag(Number(m[3]), Number(m[2]) - 1, Number(m[1]), ab, richtung) : null;
}

const nah = tagesform({ weekday: "short", day: "numeric", month: "short" });
const fern = tagesform({ day: "numeric", month: "short", year: "numeric" });

/** "Heute", "Morgen", "Fr, 24. Dez.", "3. März 2027" */
export function fristtext(ms: number, ab = heute()): string {
  const tage = Math.floor(ms / TAG_MS) - ab / TAG_MS;
  if (tage >= -1 && tage <= 1) return ["Gestern", "Heute", "Morgen"][tage + 1]!;
  const gleich = new Date(ms).getUTCFullYear() === new Date(ab).getUTCFullYear();
  return gleich || Math.abs(tage) < 60 ? nah.format(ms).replace(".,", ",") : fern.format(ms);
}
