// How an element of foreign HTML is shown, as far as its own style says so.

import HTML from "../../gemeinsam/html.json";

/** The declarations of a style, in their order. Such as have a ";" of their own come in pieces that say nothing. */
export function angabenIn(stil: string): { name: string; wert: string; text: string }[] {
  return stil.split(";").flatMap((roh) => {
    const text = roh.trim();
    const punkte = text.indexOf(":");
    if (punkte < 1) return [];
    return { name: text.slice(0, punkte).trim().toLowerCase(), wert: text.slice(punkte + 1).trim(), text };
  });
}

const stilVon = (e: Element | null): CSSStyleDeclaration | null =>
  e?.hasAttribute("style") ? (e as HTMLElement).style : null;

/** Nobody sees it, nor what stands in it. */
export const ausgeblendet = (e: Element): boolean =>
  e.hasAttribute("hidden") || stilVon(e)?.display === "none";

const { block, titel, tabelle, gruppe, reihe } = HTML.elemente;
const BLOECKE = new Set([
  ...[block, titel, tabelle, gruppe, reihe].flat(),
  ...`address article aside body caption dd details dialog dir dl dt fieldset figcaption figure footer form header
    html legend main menu nav optgroup search section summary`.split(/\s+/),
]);

/** Whether it has a place of its own, wherever the text around it is. */
export const schwebt = (e: Element): boolean => /absolute|fixed/.test(stilVon(e)?.position ?? "");

/** Whether it stands in lines of its own. */
export function istBlock(e: Element): boolean {
  const anzeige = stilVon(e)?.display;
  if (anzeige) return !/^(inline|contents|ruby|table-cell)/.test(anzeige);
  return schwebt(e) || BLOECKE.has(e.localName);
}

/** Puts a blank around cells and what else lies side by side: "12" and "5 Tage" aren't "125 Tage". */
export function trenneNachbarn(elemente: Iterable<Element>): void {
  for (const e of elemente) {
    const stil = stilVon(e);
    const istZelle = e.matches("td, th") || stil?.display === "table-cell" || Boolean(stil?.cssFloat);
    if (!istZelle && !/flex|grid/.test(stilVon(e.parentElement)?.display ?? "")) continue;
    e.before(" ");
    e.after(" ");
  }
}
