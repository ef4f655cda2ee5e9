// Due dates. They are UTC midnights of the day that is meant; "today" is the user's own day.

import { TAG_MS } from "../../grund/zeit";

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

/** The day in `monat` (from 0); without a year the next one that is not over. */
function amTag(tag: number, monat: number, jahr: number | undefined, ab: number): number | null {
  const dieses = new Date(ab).getUTCFullYear();
  // 29 February may be years away.
  for (let j = jahr ?? dieses; j <= (jahr ?? dieses + 8); j++) {
    const ms = Date.UTC(j, monat, tag);
    const d = new Date(ms);
    if (d.getUTCMonth() === monat && d.getUTCDate() === tag && (jahr !== undefined || ms >= ab)) return ms;
  }
  return null;
}

function jahrAus(text: string | undefined): number | undefined {
  if (!text) return undefined;
  return text.length <= 2 ? 2000 + Number(text) : Number(text);
}

/** Reads "morgen", "fr", "24.12.", "3. märz", "in 2 wochen"; null when it is no date. */
export function fristAus(eingabe: string, jetzt = Date.now()): number | null {
  const text = eingabe
    .trim()
    .toLowerCase()
    .replace(/\s+/g, " ")
    // "Do, 24. Dez." is how the date is shown.
    .replace(/^\p{L}+\.?, (?=\d)/u, "");
  const ab = heute(jetzt);
  const nah = { heute: 0, morgen: 1, übermorgen: 2, uebermorgen: 2 }[text];
  if (nah !== undefined) return ab + nah * TAG_MS;
  const hier = new Date(ab).getUTCDay();
  if (text === "nächste woche") return ab + ((8 - hier) % 7 || 7) * TAG_MS;

  const tag = wochentag(text.replace(/^(am|nächsten|kommenden) /, "").replace(/\.$/, ""));
  // Who means today says so.
  if (tag >= 0) return ab + ((tag - hier + 7) % 7 || 7) * TAG_MS;

  let m = /^(?:in )?\+?(\d{1,3}) ?(t|tag|tage|tagen|w|woche|wochen)$/.exec(text);
  if (m) return ab + Number(m[1]) * (m[2]!.startsWith("w") ? 7 : 1) * TAG_MS;

  m = /^(\d{1,2})\.(?: ?(\d{1,2})(?:\.(?: ?(\d{4}|\d{2}))?)?)?$/.exec(text);
  if (m?.[2]) return amTag(Number(m[1]), Number(m[2]) - 1, jahrAus(m[3]), ab);
  if (m) {
    const monat = new Date(ab).getUTCMonth();
    for (let i = 0; i < 3; i++) {
      const ms = Date.UTC(new Date(ab).getUTCFullYear(), monat + i, Number(m[1]));
      if (ms >= ab && new Date(ms).getUTCDate() === Number(m[1])) return ms;
    }
    return null;
  }
  m = /^(\d{1,2})\.? (\p{L}+)\.?(?: (\d{4}))?$/u.exec(text);
  const monat = m ? beginntWie(MONATE, m[2]!, 3) : -1;
  if (m && monat >= 0) return amTag(Number(m[1]), monat, jahrAus(m[3]), ab);
  m = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text);
  return m ? amTag(Number(m[3]), Number(m[2]) - 1, Number(m[1]), ab) : null;
}

export type Gruppe = "ueberfaellig" | "heute" | "woche" | "spaeter" | "ohne" | "erledigt";

export const GRUPPEN: readonly (readonly [Gruppe, string])[] = [
  ["ueberfaellig", "Überfällig"],
  ["heute", "Heute"],
  ["woche", "Diese Woche"],
  ["spaeter", "Später"],
  ["ohne", "Ohne Frist"],
  ["erledigt", "Erledigt"],
];

export function gruppeVon(a: { faelligMs: number | null; erledigt: boolean }, ab = heute()): Gruppe {
  if (a.erledigt) return "erledigt";
  if (a.faelligMs === null) return "ohne";
  const tag = Math.floor(a.faelligMs / TAG_MS) * TAG_MS;
  if (tag < ab) return "ueberfaellig";
  if (tag === ab) return "heute";
  const naechsterMontag = ab + ((8 - new Date(ab).getUTCDay()) % 7 || 7) * TAG_MS;
  return tag < naechsterMontag ? "woche" : "spaeter";
}

const nah = new Intl.DateTimeFormat("de-DE", {
  weekday: "short",
  day: "numeric",
  month: "short",
  timeZone: "UTC",
});
const fern = new Intl.DateTimeFormat("de-DE", {
  day: "numeric",
  month: "short",
  year: "numeric",
  timeZone: "UTC",
});

/** "Heute", "Morgen", "Fr, 24. Dez.", "3. März 2027" */
export function fristtext(ms: number, ab = heute()): string {
  const tage = Math.floor(ms / TAG_MS) - ab / TAG_MS;
  if (tage >= -1 && tage <= 1) return ["Gestern", "Heute", "Morgen"][tage + 1]!;
  const gleich = new Date(ms).getUTCFullYear() === new Date(ab).getUTCFullYear();
  return gleich || Math.abs(tage) < 60 ? nah.format(ms).replace(".,", ",") : fern.format(ms);
}
