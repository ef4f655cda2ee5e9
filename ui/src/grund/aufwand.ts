// The little in a message that can hold the window for minutes, however short it is.

import { ohneUmschrift, WIEDERHOLER, WIEDERHOLT } from "./bildbomben";

/** As many comparisons of elements with rules a browser makes in a moment. */
const VERGLEICHE = 8_000_000;
const anzahl = (text: string, was: RegExp) => text.match(was)?.length ?? 0;

/** Whether so many elements take their rules at once. Some look at all that stands beside an element. */
function sindTeuer(stile: string, elemente: number): boolean {
  const wahl = stile.replace(/\{[^{}]*\}/g, "{");
  const regeln =
    anzahl(wahl, /[{,]/g) +
    100 * anzahl(wahl, /~|:has|:nth/gi) +
    10 * anzahl(stile, /var\s*\(/gi) +
    50 * (stile.match(/counter[^;}]*/gi) ?? []).join("").length; // each may name all that are around it
  return regeln * elemente > VERGLEICHE;
}

/** The browser takes the square of its length to read a selector. */
const LAENGSTE_WAHL = 2000;
/** Rules in each other multiply their work, once for each time that they name the one around them. Groups don't. */
const schwere = (wahl: string) => (/^\s*@/.test(wahl) ? 1 : 4);
const REGELTIEFE = 15;
const VIELFACH = /&[^,]*&[^,]*&/;

/** Each condition in another one multiplies the work of reading it. */
const VERSCHACHTELT = /\([^()]*\([^()]*\(/;

/** Layers, and what holds where the browser can do something, become plain groups of rules, which cost no more. */
const schlichteGruppen = (css: string): string =>
  css.replace(/@(layer|supports)\b([^@{};]*)\{/gi, (_, art: string, was: string) => {
    const kann = () => was.length < 200 && !VERSCHACHTELT.test(was) && CSS.supports(was.trim());
    return `@media ${/layer/i.test(art) || kann() ? "all" : "not all"}{`;
  });

/** Rules that a mail needs. Others can name so much that it takes the browser long, as counters do. */
const ANDERE_REGELN = /@(?!(?:charset|font-face|import|(?:-webkit-)?keyframes|media|page)\b)[^\s{};"']*/gi;

/**
 * Flexible boxes measure their content more than once: each in another one doubles the work, and so does a fraction in
 * a fraction. So many in each other take no time yet.
 */
const KAESTEN = 8;
const FORMELTIEFE = 20;
export const MATHML = "http://www.w3.org/1998/Math/MathML";
const KASTEN = /(?:^|[^\w-])(?:display|all) ?:[^;]{0,200}(?:flex|grid|box|inherit|var)/i;
/** Boxes that are laid out as plain blocks. */
export const ALS_BLOCK = "data-qd-block";

/**
 * What is as high as a share of something else, or has such an edge, is laid out again whenever that changes: up to
 * eight times for each other one around it. Thirty of them in each other take less than 3 KB, and years.
 */
const ANTEILE = 3;
const ANTEIL =
  /^\s*(?:all|(?:(?:min|max)-)?(?:height|block-size)|padding(?:-[a-z-]+)?) ?:.*(?:%|inherit|var|env)/i;
/** Such as lose it. */
export const OHNE_ANTEIL = "data-qd-ohne-anteil";
/** An element's own style, without what makes it stronger than the rules for all. */
export const ohneVorrang = (stil: string) => stil.replace(/![^;]*/g, "");
const klartext = (stil: string) =>
  ohneUmschrift(stil)
    .replace(/\/\*.*?(?:\*\/|$)/gs, "")
    .replace(/\s+/g, " ");

interface Regel {
  wahl: string;
  angaben: string;
  /** How much is around what it says. */
  tiefe: number;
}

/** The rules of a style sheet: for whom, and what. Such as stand in others come for themselves. */
function regelnIn(stile: string): Regel[] {
  const regeln: Regel[] = [];
  const offen: string[] = [];
  let tiefe = 0;
  for (const stueck of `${klartext(stile)}}`.split(/(?<=[{}])/)) {
    const text = stueck.slice(0, -1);
    const beginnt = stueck.endsWith("{");
    const ende = beginnt ? text.lastIndexOf(";") + 1 : text.length;
    if (offen.length) regeln.push({ wahl: offen.at(-1)!, angaben: text.slice(0, ende), tiefe });
    if (beginnt) tiefe += schwere(offen[offen.push(text.slice(ende)) - 1]!);
    else if (offen.length) tiefe -= schwere(offen.pop()!);
  }
  return regeln;
}

/** Whoever has such a style, now or once the mouse is on it. */
function gestaltete(
  dok: Document,
  regeln: readonly Regel[],
  istGemeint: (angaben: string) => boolean,
): Set<Element> {
  const alle = new Set<Element>();
  for (const e of dok.querySelectorAll("[style]"))
    if (istGemeint(klartext(e.getAttribute("style")!))) alle.add(e);
  for (const { wahl, angaben } of regeln) {
    if (!istGemeint(angaben)) continue;
    for (const teil of wahl.split(",")) {
      const ohneZustand = teil.replace(/::?[\w-]+(?:\([^()]*\))?/g, "").trim();
      let gemeint: Iterable<Element>;
      try {
        gemeint = dok.querySelectorAll(/^$|&|[>+~]$/.test(ohneZustand) ? "*" : ohneZustand);
      } catch {
        gemeint = dok.querySelectorAll("*");
      }
      for (const e of gemeint) alle.add(e);
    }
  }
  return alle;
}

/** Calls `tu` with each that stands in so many others of its kind. */
function jeZuTiefe(
  dok: Document,
  gehoertDazu: (e: Element) => boolean,
  hoechstens: number,
  tu: (e: Element) => void,
): void {
  const tiefen = new Map<Element | null, number>();
  for (const e of dok.querySelectorAll("*")) {
    const davor = tiefen.get(e.parentElement) ?? 0;
    const dazu = gehoertDazu(e);
    tiefen.set(e, davor + Number(dazu));
    if (dazu && davor >= hoechstens) tu(e);
  }
}

/**
 * Whether a grid has more lines than a page needs. Entries may cover all its fields, and the browser keeps a list for
 * each of them.
 */
const istWeitesRaster = (wert: string): boolean =>
  wert.length > 120 || /(?<![\w.#])(?:2[5-9]|[3-9]\d|\d{3,})(?![\w.%])|var|calc|repeat.*repeat/i.test(wert);
export const hatWeitesRaster = (html: string): boolean =>
  /grid|\\/i.test(html) &&
  [...klartext(html).matchAll(/grid[\w-]{0,20} ?:([^;}<>]*)/gi)].some(([, wert]) => istWeitesRaster(wert!));

/** Whatever lies behind a box or around it is painted over all of it, one layer after the other. */
const SCHICHTEN = 10;
const GEMALTES = /(box-shadow|background|mask)[a-z-]* ?:(.*)/is;
/** The property that a declaration paints too much with: in too many layers, or hundreds of pixels around; "" for none. */
function zuVielGemaltes(angabe: string): string {
  const [, art, wert = ""] = GEMALTES.exec(angabe) ?? [];
  if (!art) return "";
  if (!/shadow/i.test(art))
    return anzahl(wert, /(?:gradient|url|set|fade)\(/gi) > SCHICHTEN ? `${art}-image` : "";
  return /\d{3}px/i.test(wert) || anzahl(wert, /px/gi) > 4 * SCHICHTEN ? art : "";
}
/** … and all of them in a message. */
export const zuVielGemaltesIn = (html: string): string[] =>
  /shadow|gradient|\\/i.test(html)
    ? [
        ...new Set(
          klartext(html)
            .split(/[;}"<>]/)
            .map(zuVielGemaltes),
        ),
      ].filter(Boolean)
    : [];

const SCHRIFTEN = 200;
/** Whether it names so many fonts that looking for them takes long. */
export function hatVieleSchriften(html: string): boolean {
  const namen = new Set<string>();
  for (const [, stil, face] of klartext(html).matchAll(/font(?:-family)? ?:([^;}<>]*)| face="([^"]*)/gi))
    for (const name of (stil ?? face!).split(",")) namen.add(name.trim());
  return namen.size > SCHRIFTEN;
}

/** A cell over so many rows, or over all, makes the table as high, and the browser fills each row. */
const ZEILEN = 1000;

/** Each sign that turns the direction of writing, and is never taken back, makes the way through the rest longer. */
const RICHTUNGEN = 500;
const RICHTUNG = /[\u202a-\u202e\u2066-\u2069]/g;
export const ohneRichtungen = (text: string): string =>
  anzahl(text, RICHTUNG) > RICHTUNGEN ? text.replace(RICHTUNG, "") : text;

/** Takes it out. How long a message is the program has seen to. */
export function entlaste(dok: Document): void {
  const stile = [...dok.querySelectorAll("style")];
  for (const s of stile)
    if (s.textContent?.includes("@"))
      s.textContent = schlichteGruppen(s.textContent).replace(ANDERE_REGELN, "@qd-keine");
  const stil = stile.map((s) => s.textContent).join("");
  const regeln = regelnIn(stil);
  const teuer =
    (stil && sindTeuer(stil, dok.querySelectorAll("*").length)) ||
    regeln.some(({ wahl, tiefe }) => {
      const istLang = wahl.length > LAENGSTE_WAHL && wahl.split(",").some((w) => w.length > LAENGSTE_WAHL);
      return istLang || tiefe > REGELTIEFE || VERSCHACHTELT.test(wahl) || VIELFACH.test(wahl);
    });
  if (teuer) for (const s of stile) s.remove();
  const geltende = teuer ? [] : regeln;
  const anteilige = gestaltete(dok, geltende, (a) => a.split(";").some((angabe) => ANTEIL.test(angabe)));
  for (const e of dok.querySelectorAll('[height*="%"]')) anteilige.add(e);
  if (anteilige.size > ANTEILE)
    jeZuTiefe(
      dok,
      (e) => anteilige.has(e),
      ANTEILE,
      (e) => {
        const eigene = klartext(ohneVorrang(e.getAttribute("style") ?? "")).split(";");
        e.setAttribute("style", eigene.filter((angabe) => !ANTEIL.test(angabe)).join(";"));
        if (e.getAttribute("height")?.includes("%")) e.removeAttribute("height");
        e.setAttribute(OHNE_ANTEIL, "");
      },
    );
  const biegsam = gestaltete(dok, geltende, (a) => KASTEN.test(a));
  if (biegsam.size > KAESTEN)
    jeZuTiefe(
      dok,
      (e) => biegsam.has(e),
      KAESTEN,
      (e) => {
        e.setAttribute("style", ohneVorrang(e.getAttribute("style") ?? ""));
        e.setAttribute(ALS_BLOCK, "");
      },
    );
  if (dok.querySelector("math"))
    jeZuTiefe(
      dok,
      (e) => e.namespaceURI === MATHML,
      FORMELTIEFE,
      (e) => e.replaceWith(e.textContent ?? ""),
    );
  if (dok.querySelector("bdi, bdo"))
    jeZuTiefe(
      dok,
      (e) => /^bd[io]$/.test(e.localName),
      KAESTEN,
      (e) => e.replaceWith(...e.childNodes),
    );
  const ganzes = dok.documentElement.textContent ?? "";
  if (ohneRichtungen(ganzes) !== ganzes) {
    const texte = dok.createTreeWalker(dok.documentElement, NodeFilter.SHOW_TEXT);
    while (texte.nextNode()) {
      const text = texte.currentNode as Text;
      text.data = text.data.replace(RICHTUNG, "");
    }
  }
  for (const zelle of dok.querySelectorAll<HTMLTableCellElement>("[rowspan]"))
    if (!(zelle.rowSpan > 0 && zelle.rowSpan <= ZEILEN)) zelle.removeAttribute("rowspan");
  for (const e of dok.querySelectorAll("marquee")) e.replaceWith(...e.childNodes); // each of them moves all
  const wiederholer = dok.querySelectorAll(WIEDERHOLER.join());
  if (wiederholer.length > WIEDERHOLT) for (const e of wiederholer) e.remove();
}
