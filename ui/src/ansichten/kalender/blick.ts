// Which days the calendar shows.

import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import { heute, montag, monatsanfang, plusMonate, tagtext, wochentag, type Tag } from "./tage";
import { ladeTage } from "./termine";

export type Art = "tag" | "arbeitswoche" | "woche" | "monat";

export const ARTEN: readonly (readonly [Art, string])[] = [
  ["tag", "Tag"],
  ["arbeitswoche", "Arbeitswoche"],
  ["woche", "Woche"],
  ["monat", "Monat"],
];

interface Blick {
  art: Art;
  /** The day that counts when the kind of view changes. */
  tag: Tag;
}

/** The working week doesn't show its weekend. Today's gives way to the week that comes, any other to its Friday. */
function sichtbar({ art, tag }: Blick): Blick {
  if (art !== "arbeitswoche" || wochentag(tag) < 5) return { art, tag };
  return { art, tag: montag(tag) + (tag === heute() ? 7 : 4) };
}

const gemerkt = liesSeite<string>("ansicht.kalender", "arbeitswoche");
export const blick = speicher<Blick>(
  sichtbar({ art: ARTEN.find(([a]) => a === gemerkt)?.[0] ?? "arbeitswoche", tag: heute() }),
);

/** First and last day that are shown. */
export function bereich({ art, tag }: Blick): [Tag, Tag] {
  if (art === "tag") return [tag, tag];
  if (art === "arbeitswoche") return [montag(tag), montag(tag) + 4];
  if (art === "woche") return [montag(tag), montag(tag) + 6];
  const erster = monatsanfang(tag);
  return [montag(erster), montag(plusMonate(erster, 1) - 1) + 6];
}

/** How long a jump waits for its appointments before it shows the days without them. */
const GEDULD = 250;
let sprung = 0;
/** What the jump that is on its way will show. The next one starts from there. */
let kommend: Blick | null = null;

/** Shows other days. Their appointments are read first, so that no empty grid flashes by. */
export async function gehe(neu: Partial<Blick>, merke = true): Promise<void> {
  const meiner = ++sprung;
  const ziel = sichtbar({ ...(kommend ?? blick.lies()), ...neu });
  kommend = ziel;
  if (neu.art && merke) merkeSeite("ansicht.kalender", neu.art);
  await Promise.race([ladeTage(...bereich(ziel)), new Promise((fertig) => setTimeout(fertig, GEDULD))]);
  if (meiner !== sprung) return;
  kommend = null;
  blick.setze(ziel);
}

/** Shows this very day. On a weekend the working week gives way to the whole one, but stays what is remembered. */
export function geheZu(tag: Tag): Promise<void> {
  return gehe(sichtbar({ ...blick.lies(), tag }).tag === tag ? { tag } : { art: "woche", tag }, false);
}

let heutiger = heute();
/** Who looks at the present day in a window that stays open overnight, looks at the next one in the morning. */
export function folgeDemTag(): void {
  const bisher = heutiger;
  heutiger = heute();
  if (heutiger !== bisher && blick.lies().tag === bisher) void gehe({ tag: heutiger });
}

export function blaettere(schritt: 1 | -1): Promise<void> {
  const { art, tag } = kommend ?? blick.lies();
  if (art === "monat") return gehe({ tag: plusMonate(tag, schritt) });
  return gehe({ tag: tag + schritt * (art === "tag" ? 1 : 7) });
}

/** "Dezember 2026", or both months of a week that lies in two. */
export function ueberschrift(b: Blick): string {
  const lang = { month: "long", year: "numeric" } as const;
  if (b.art === "tag") return tagtext(b.tag, { day: "numeric", month: "long", year: "numeric" });
  if (b.art === "monat") return tagtext(b.tag, lang);
  const [von, bis] = bereich(b);
  const [links, rechts] = [tagtext(von, lang), tagtext(bis, lang)];
  if (links === rechts) return links;
  const kurz = { month: "short", year: "numeric" } as const;
  const gleichesJahr = links.slice(-4) === rechts.slice(-4);
  return `${tagtext(von, gleichesJahr ? { month: "short" } : kurz)} – ${tagtext(bis, kurz)}`;
}
