const TAGE = ["so", "mo", "di", "mi", "do", "fr", "sa"];
const MONATE = ["jan", "feb", "mär", "apr", "mai", "jun", "jul", "aug", "sep", "okt", "nov", "dez"];

const WOCHENTAG =
  /^\s*(so|mo|di|mi|do|fr|sa)(?:nntag|ntag|enstag|ttwoch|nnerstag|eitag|mstag|nnabend)?(?!\p{L})\.?,?\s*/iu;
/** Days from the message on. */
const NAHER_TAG = /^\s*(heute|morgen|übermorgen)(?!\p{L}),?\s*/iu;
const NAHE_TAGE = ["heute", "morgen", "übermorgen"];
const DATUM =
  /^(?:den\s+)?(?:(\d{4})-(\d\d)-(\d\d)|(\d{1,2})\.\s*(?:(\d{1,2})\.|(jan|feb|mär|apr|mai|jun|jul|aug|sep|okt|nov|dez)\p{L}*\.?)(?:\s*(\d{4})|(\d\d)(?![\d:]))?),?\s*/iu;
const UHRZEIT =
  /^(?:um\s+|von\s+|ab\s+)?(\d{1,2})(?::(\d\d))?(?:\s*Uhr)?(?:\s*(?:[–-]|bis)\s*(\d{1,2})(?::(\d\d))?(?:\s*Uhr)?)?(?!\S)/iu;
const GANZTAEGIG = /^(?:ganztägig|ganztags|den ganzen Tag)?\s*$/iu;
const TAG_MS = 86_400_000;

/** The day that is meant; without a year, or with a weekday alone, the first one from the message on. */
function tag(text: string, ab: Date): { tag: Date; rest: string; nurWochentag: boolean } | null {
  const inTagen = (tage: number) => new Date(ab.getFullYear(), ab.getMonth(), ab.getDate() + tage);
  const nah = NAHER_TAG.exec(text);
  if (nah) {
    const tage = NAHE_TAGE.indexOf(nah[1]!.toLowerCase());
    return { tag: inTagen(tage), rest: text.slice(nah[0].length), nurWochentag: false };
  }
  const wochentag = WOCHENTAG.exec(text);
  const rest = text.slice(wochentag?.[0].length ?? 0).trimStart();
  const d = DATUM.exec(rest);
  if (!d) {
    if (!wochentag) return null;
    const tage = (TAGE.indexOf(wochentag[1]!.toLowerCase()) - ab.getDay() + 7) % 7;
    return { tag: inTagen(tage), rest, nurWochentag: true };
  }
  const monat = d[6] ? MONATE.indexOf(d[6].toLowerCase()) : Number(d[2] ?? d[5]) - 1;
  const tagImMonat = Number(d[3] ?? d[4]);
  const jahr = d[1] ?? d[7] ?? d[8];
  const imJahr = (j: number) => new Date(j, monat, tagImMonat);
  let gemeint = imJahr(jahr ? Number(jahr) + (jahr.length === 2 ? 2000 : 0) : ab.getFullYear());
  const heute = new Date(ab.getFullYear(), ab.getMonth(), ab.getDate());
  if (!jahr && gemeint < heute) gemeint = imJahr(ab.getFullYear() + 1);
  if (gemeint.getMonth() !== monat || gemeint.getDate() !== tagImMonat) return null; // 31.02.
  return { tag: gemeint, rest: rest.slice(d[0].length), nurWochentag: false };
}

/**
 * "Di 19.01.2027 14:00–15:00" as a time; null when the text has another form. What the text leaves open is
 * counted from when the message came, not from today.
 */
export function terminzeit(
  text: string,
  empfangen: number,
): { beginnMs: number; endeMs: number; ganztaegig: boolean } | null {
  const ab = new Date(empfangen);
  const gemeint = tag(text, ab);
  if (gemeint && GANZTAEGIG.test(gemeint.rest)) {
    const beginnMs = Date.UTC(gemeint.tag.getFullYear(), gemeint.tag.getMonth(), gemeint.tag.getDate());
    return { beginnMs, endeMs: beginnMs + TAG_MS, ganztaegig: true };
  }
  const zeit = gemeint && UHRZEIT.exec(gemeint.rest);
  if (!zeit) return null;
  const [beginnStunde, beginnMinute] = [Number(zeit[1]), Number(zeit[2] ?? 0)];
  const [endeStunde, endeMinute] = zeit[3]
    ? [Number(zeit[3]), Number(zeit[4] ?? 0)]
    : [beginnStunde + 1, beginnMinute];
  if (beginnStunde > 23 || endeStunde > 24 || beginnMinute > 59 || endeMinute > 59) return null;
  const beginn = new Date(gemeint.tag);
  beginn.setHours(beginnStunde, beginnMinute);
  if (gemeint.nurWochentag && beginn <= ab) beginn.setDate(beginn.getDate() + 7);
  const ende = new Date(beginn);
  ende.setHours(endeStunde, endeMinute);
  if (ende <= beginn) {
    // "22:00–02:00" ends on the next day, "15:00–14:00" is a mistake.
    ende.setDate(ende.getDate() + 1);
    if (ende.getTime() - beginn.getTime() > TAG_MS / 2) return null;
  }
  return { beginnMs: beginn.getTime(), endeMs: ende.getTime(), ganztaegig: false };
}

/** "bis", "am", "bis spätestens zum": they stand before a day, and before its time. */
const VORWORT = /^(?:(?:bis|spätestens|zum|am|kommenden)\s+)+/iu;

/** The day, as tasks have it, of "bis 16.02.2027" or "am Donnerstag um 9 Uhr"; null when it names none. */
export function fristtag(text: string, empfangen: number): number | null {
  const ab = new Date(empfangen);
  const gemeint = tag(text.trim().replace(VORWORT, ""), ab);
  const rest = gemeint?.rest.replace(VORWORT, "") ?? "";
  if (!gemeint || !(GANZTAEGIG.test(rest) || UHRZEIT.test(rest))) return null;
  // Who means today says so.
  const woche = gemeint.nurWochentag && gemeint.tag <= ab ? 7 : 0;
  const { tag: t } = gemeint;
  return Date.UTC(t.getFullYear(), t.getMonth(), t.getDate() + woche);
}
