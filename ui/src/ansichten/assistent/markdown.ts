// The Markdown of answers, as a tree that Antwort.tsx draws: what a model writes never becomes markup.

import MarkdownIt, { type Token } from "markdown-it";
import { UMKEHR } from "../../grund/namen";

export type Stueck =
  | string
  | { art: "fett" | "kursiv" | "gestrichen"; teile: Stueck[] }
  | { art: "code"; text: string }
  | { art: "link"; ziel: string; text: string };

export type Absatz =
  | { art: "absatz" | "titel"; teile: Stueck[] }
  | { art: "roh"; text: string }
  | { art: "strich" }
  | { art: "zitat"; inhalt: Absatz[] }
  | { art: "liste"; anfang: number | null; punkte: Absatz[][] }
  | { art: "tabelle"; kopf: Stueck[][]; zeilen: Stueck[][][]; rechts: boolean[] };

const leser = new MarkdownIt({ linkify: true, maxNesting: 12 }).disable(["image", "reference"]);
// Anything else that looks like a link stays the text that it is.
leser.validateLink = (ziel) => /^https?:\/\//i.test(ziel);

interface Knoten {
  zeichen: Token;
  kinder: Knoten[];
}

function baum(alle: readonly Token[]): Knoten[] {
  const wurzel: Knoten[] = [];
  const offen = [wurzel];
  for (const zeichen of alle) {
    if (zeichen.nesting < 0) {
      offen.pop();
      continue;
    }
    zeichen.content = zeichen.content.replace(UMKEHR, ""); // a link's host would be read backwards behind it
    const knoten = { zeichen, kinder: baum(zeichen.children ?? []) };
    offen.at(-1)!.push(knoten);
    if (zeichen.nesting > 0) offen.push(knoten.kinder);
  }
  return wurzel;
}

const klartext = (k: Knoten): string => k.zeichen.content + k.kinder.map(klartext).join("");

const MARKEN = { strong_open: "fett", em_open: "kursiv", s_open: "gestrichen" } as const;

/**
 * With its host, unless it shows its whole address. A mail can bring a model to put what else it has read into the
 * address of a link with a harmless name.
 */
function link(ziel: string, text: string): Stueck[] {
  const wirt = URL.canParse(ziel) ? new URL(ziel).host : ziel;
  return [{ art: "link", ziel, text }, [text, `http://${text}`].includes(ziel) ? "" : ` (${wirt})`];
}

function stuecke(knoten: readonly Knoten[]): Stueck[] {
  return knoten
    .flatMap((k): Stueck | Stueck[] => {
      const { type, content } = k.zeichen;
      if (type in MARKEN) return { art: MARKEN[type as keyof typeof MARKEN], teile: stuecke(k.kinder) };
      if (type === "code_inline") return { art: "code", text: content };
      if (type === "link_open") return link(String(k.zeichen.attrGet("href")), klartext(k));
      return type.endsWith("break") ? "\n" : content;
    })
    .filter(Boolean);
}

/** The text of a block: its only child holds it. */
const inhalt = (k: Knoten | undefined): Stueck[] => stuecke(k?.kinder[0]?.kinder ?? []);

const ZAHL = /^[-+−]?[\d.,\s]*\d\s*(?:€|%|EUR|h|min|[kMG]B)?$/;

function tabelle([kopf, rumpf]: Knoten[]): Absatz {
  const spalten = kopf?.kinder[0]?.kinder ?? [];
  const zeilen = (rumpf?.kinder ?? []).map((z) => z.kinder);
  return {
    art: "tabelle",
    kopf: spalten.map(inhalt),
    zeilen: zeilen.map((z) => z.map(inhalt)),
    rechts: spalten.map((_, i) => zeilen.every((z) => ZAHL.test(z[i] ? klartext(z[i]) : ""))),
  };
}

function absatz(k: Knoten): Absatz {
  const { type, content } = k.zeichen;
  switch (type) {
    case "heading_open":
      return { art: "titel", teile: inhalt(k) };
    case "hr":
      return { art: "strich" };
    case "blockquote_open":
      return { art: "zitat", inhalt: k.kinder.map(absatz) };
    case "bullet_list_open":
    case "ordered_list_open":
      return {
        art: "liste",
        anfang: type === "bullet_list_open" ? null : Number(k.zeichen.attrGet("start") ?? 1),
        punkte: k.kinder.map((punkt) => punkt.kinder.map(absatz)),
      };
    case "table_open":
      return tabelle(k.kinder);
    case "code_block":
    case "fence":
      return { art: "roh", text: content.replace(/\n$/, "") };
    default:
      return { art: "absatz", teile: inhalt(k) };
  }
}

export function absaetze(text: string): Absatz[] {
  // Models also write this sign before the points of a list.
  return baum(leser.parse(text.replace(/^( *)• /gm, "$1- "), {})).map(absatz);
}
