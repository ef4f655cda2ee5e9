// How an element of foreign HTML is shown, as far as its own style says so: whether it begins a line, and whether
// anybody sees it.

import HTML from "../../gemeinsam/html.json";

const IN_KLAMMERN = String.raw`\((?:[^"'()]|"[^"]*"|'[^']*'|\((?:[^"'()]|\([^"'()]*\))*\))*\)`;
/** A function with all that is in its brackets. */
export const FUNKTION = new RegExp(String.raw`(?<![\w-])[\w-]+` + IN_KLAMMERN, "g");
/** A declaration, with all its quotation marks and brackets closed. */
const ANGABE = new RegExp(`(?:[^;"'()]+|"[^"]*"|'[^']*'|${IN_KLAMMERN})+`, "g");

/** The declarations of a style, in their order. */
export function angabenIn(stil: string): { name: string; wert: string; text: string }[] {
  return (stil.replace(/\/\*.*?(?:\*\/|$)/gs, " ").match(ANGABE) ?? []).flatMap((roh) => {
    const text = roh.trim();
    const punkte = text.indexOf(":");
    if (punkte < 1) return [];
    return { name: text.slice(0, punkte).trim().toLowerCase(), wert: text.slice(punkte + 1).trim(), text };
  });
}

/** What holds of a style, in lower case; "" when it says nothing about it. */
function geltendes(e: Element): (name: string) => string {
  const stil = e.getAttribute("style");
  const angaben = stil ? angabenIn(stil) : [];
  return (name) => {
    const ihre = angaben.filter((a) => a.name === name);
    const wert = ihre.findLast((a) => /!\s*important/i.test(a.wert)) ?? ihre.at(-1);
    return wert ? wert.wert.replace(/\s*!.*/s, "").toLowerCase() : "";
  };
}

const BLOECKE = new Set([
  ...HTML.elemente.block,
  ...HTML.elemente.titel,
  ...HTML.elemente.tabelle,
  ...HTML.elemente.gruppe,
  ...HTML.elemente.reihe,
  ..."body caption details dialog fieldset form html legend optgroup search summary".split(" "),
]);

/** Whether it has a place of its own, wherever the text around it is. */
export const schwebt = (e: Element): boolean =>
  e.hasAttribute("style") && /absolute|fixed/.test(geltendes(e)("position"));

/** How far a piece of a line is raised, or lowered, by its place: "6pt", "-2px"; "" for others. */
export function gehoben(e: Element): string {
  if (!e.hasAttribute("style") || istBlock(e)) return "";
  const wert = geltendes(e);
  if (wert("position") !== "relative") return "";
  for (const [name, richtung] of [
    ["top", -1],
    ["bottom", 1],
  ] as const) {
    const [, zahl, einheit] = /^(-?\d{0,2}(?:\.\d+)?)([a-z]+)$/.exec(wert(name)) ?? [];
    if (Number(zahl)) return `${richtung * Number(zahl)}${einheit}`;
  }
  return "";
}

/** Whether it stands in lines of its own. */
export function istBlock(e: Element): boolean {
  if (schwebt(e)) return true;
  const anzeige = e.hasAttribute("style") ? geltendes(e)("display") : "";
  return anzeige ? !/^(inline|contents|ruby|table-cell)/.test(anzeige) : BLOECKE.has(e.localName);
}

const PIXEL: Record<string, number> = { px: 1, pt: 4 / 3, cm: 37.8, mm: 3.78, in: 96, em: 16, rem: 16 };

export function inPixeln(laenge: string): number | null {
  const [, zahl, einheit] = /^(-?[\d.]+)([a-z]*)$/.exec(laenge) ?? [];
  return zahl ? Number(zahl) * (PIXEL[einheit!] ?? 0) : null;
}

/** In pixels. */
const BLANK = 4;
const SEITEN = ["marginLeft", "marginRight", "paddingLeft", "paddingRight"] as const;

/** Whether there is room between its words and those beside it in their line, though nobody has written a blank. */
function stehtAbseits(e: Element): boolean {
  const stilVon = (was: Element | null) => (was?.hasAttribute("style") ? (was as HTMLElement).style : null);
  if (e.matches("td, th") || /flex|grid|table-row/.test(stilVon(e.parentElement)?.display ?? "")) return true;
  const style = stilVon(e);
  if (!style) return false;
  return (
    /left|right/.test(style.cssFloat) ||
    style.display === "table-cell" ||
    (style.display.startsWith("inline-") && /[1-9]/.test(style.width + style.minWidth)) ||
    SEITEN.some((seite) => (inPixeln(style[seite]) ?? 0) >= BLANK)
  );
}

/** Puts a blank between words that only styles keep apart: "12" and "5 Tage" aren't "125 Tage". */
export function trenneNachbarn(elemente: Iterable<Element>): void {
  for (const e of elemente) {
    if (!stehtAbseits(e) || istBlock(e)) continue;
    if (!/[([]$/.test(e.previousSibling?.textContent ?? "")) e.before(" ");
    if (!/^[.,;:!?)\]](?!\d)/.test(e.nextSibling?.textContent ?? "")) e.after(" ");
  }
}

const TABELLE = [...HTML.elemente.tabelle, ...HTML.elemente.gruppe, ...HTML.elemente.reihe, "td", "th"];
const istTabellenteil = (e: Element, anzeige: string): boolean =>
  anzeige ? /^(?:inline-)?table/.test(anzeige) : TABELLE.includes(e.localName);

const istNull = (wert: string) => /^\+?0*\.?0*(?:%|[a-z]+)?$/.test(wert) && wert.includes("0");

/** Nobody sees it, nor what stands in it. */
export function ausgeblendet(e: Element): boolean {
  if (e.hasAttribute("hidden")) return true;
  if (!e.hasAttribute("style") && e.localName !== "img") return false;
  const wert = geltendes(e);
  // A single point only counts who reads it.
  const istPunkt = (seite: string) => /^[01](?:px)?$/.test(wert(seite) || (e.getAttribute(seite) ?? ""));
  if (e.localName === "img" && istPunkt("width") && istPunkt("height")) return true;
  if (wert("display") === "none" || istNull(wert("opacity"))) return true;
  const frei = schwebt(e);
  // Less than that a margin takes back, or the room beside a letter.
  const istFern = (name: string) => /^-(?:[7-9]\d\d|\d{4})/.test(wert(name));
  if (istFern("text-indent") || (frei && (istFern("left") || istFern("top")))) return true;
  if (frei && /^rect\((?:[01](?:px)?[\s,]*){4}\)/.test(wert("clip"))) return true;
  if (/^inset\((?:[5-9]\d|100)%/.test(wert("clip-path")) || /scale\(0\)/.test(wert("transform"))) return true;
  const istFlach = (hoehe: string) => istNull(hoehe) || hoehe === "1px";
  const flach =
    [wert("height"), wert("max-height")].some(istFlach) &&
    (!wert("min-height") || istFlach(wert("min-height")));
  // A table, with all its parts, is as high as its content at least.
  return (
    flach &&
    !istTabellenteil(e, wert("display")) &&
    /hidden|clip/.test(wert("overflow") || wert("overflow-y")) &&
    (frei || istBlock(e))
  );
}

/** Whether its text is seen; what stands in it may say otherwise for itself. `davor`: of what is around it. */
export interface Sichtbarkeit {
  verborgen: boolean;
  winzig: boolean;
}
export function sichtbarkeit(e: Element, davor: Sichtbarkeit): Sichtbarkeit {
  if (!e.hasAttribute("style") && !e.matches("font[size]")) return davor;
  const wert = geltendes(e);
  const sicht = wert("visibility");
  // The shorthand names a size, too, and the one that stands later holds.
  const groesse = e.matches("font[size]") ? "medium" : wert("font-size") || (wert("font") && "medium");
  return {
    verborgen: sicht ? /hidden|collapse/.test(sicht) : davor.verborgen,
    winzig: groesse ? istNull(groesse) : davor.winzig,
  };
}
