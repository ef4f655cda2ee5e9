// Cleans HTML from outside before it enters an editor of this page: pasted text,
// quoted mails, stored notes. The program cleans signatures by the same list.

import HTML from "../../gemeinsam/html.json";
import { ALS_BLOCK } from "./aufwand";
import { istBriefbild } from "./briefbilder";
import { liesFremdes } from "./fremd";
import { angabenIn, ausgeblendet, istBlock, schwebt } from "./gestalt";

/** A message may have more while it is only read. */
export const FUER_EDITOREN = { elemente: Object.values(HTML.elemente).flat(), attribute: HTML.attribute };
const ELEMENTE = new Set(FUER_EDITOREN.elemente);
const OHNE_TEXT = "audio, head, iframe, noscript, object, script, style, template, title, video";
const ATTRIBUTE = new Set(FUER_EDITOREN.attribute);
const STILE = new Set(HTML.stile);
const DATENBILD = new RegExp(`^data:image/(${HTML.bilder.join("|")});base64,`, "i");

/** What a value may have beside words and numbers: names in quotation marks, and colours. */
const TEILE = new RegExp(
  String.raw`"[^"\\]*"|'[^'\\]*'|(?<![\w-])(?:${HTML.funktionen.join("|")})\([^()"'*\\]*\)`,
  "gi",
);

/** A picture goes, and the colour beside it stays: what is written there may be white. */
const BILD = /url\((?:"[^"]*"?|'[^']*'?)?[^)]*\)?/gi;

/** The allowed declarations of a style, as every browser reads them; null when nothing remains. */
export function reinerStil(stil: string): string | null {
  const reste = angabenIn(stil.replace(BILD, " ").replace(/[\t\n\f\r]+/g, " ")).filter(
    ({ name, wert }) =>
      wert && STILE.has(name) && !/\p{Cc}/u.test(wert) && !/[\\"'()*:@{}]/.test(wert.replace(TEILE, "")),
  );
  return reste.map((a) => a.text).join("; ") || null;
}

/** As browsers read an address: they skip some characters, also within the name of its kind. */
const gelesen = (adresse: string) => adresse.replace(/^[\u0000-\u0020]+|[\t\n\r]/g, "");
const ADRESSEN = new RegExp(`^(${HTML.adressen.join("|")}):`, "i");
/** Whoever gets the letter may reach the same drives. */
const ABLAGE = /^(?:file:|ftps?:|\\\\[^\\]|[a-z]:[\\/])/i;

/** Where a link may lead. */
export function darfHin(adresse: string): boolean {
  const ziel = gelesen(adresse);
  return ADRESSEN.test(ziel) || ABLAGE.test(ziel);
}

/** Programs that read mail know what somebody has meant who forgot how an address begins. */
export const ganzeAdresse = (adresse: string): string =>
  adresse.replace(/^\s*(?:\/\/(?=\w)|(?=www\.))/i, "https://");

function reinesAttribut(element: string, name: string, wert: string): string | null {
  if (!ATTRIBUTE.has(name)) return null;
  if (name === "style") return reinerStil(wert);
  if (name === "href" && element === "a") return darfHin(ganzeAdresse(wert)) ? ganzeAdresse(wert) : null;
  if (name === "src" && element === "img" && (DATENBILD.test(wert) || istBriefbild(wert))) return wert;
  if (name === "href" || (name === "src" && element !== "img")) return null;
  if (name === "src" || name === "cite") return ADRESSEN.test(gelesen(wert)) ? wert : null;
  return wert;
}

function reinige(knoten: Node, ziel: Element, dok: Document): void {
  for (const kind of knoten.childNodes) {
    if (kind instanceof Text) ziel.append(kind.data);
    // What the reader never saw must not appear in his answer.
    if (!(kind instanceof Element) || kind.matches(OHNE_TEXT) || ausgeblendet(kind)) continue;
    const name = ELEMENTE.has(kind.localName) ? kind.localName : istBlock(kind) ? "div" : "span";
    const neu = dok.createElement(name);
    for (const a of kind.attributes) {
      const wert = reinesAttribut(name, a.name, a.value);
      if (wert !== null) neu.setAttribute(a.name, wert);
    }
    // What loses its place must not run into others.
    const istLos = schwebt(kind) && HTML.elemente.zeile.includes(name);
    if (istLos || kind.hasAttribute(ALS_BLOCK)) neu.style.display = "block";
    reinige(kind, neu, dok);
    const sagtNichts = name !== kind.localName && !neu.attributes.length;
    if (sagtNichts && (name === "span" || kind.localName === "body")) ziel.append(...neu.childNodes);
    else ziel.append(neu);
  }
}

/** The latest texts and what became of them. A long quotation is asked for again with each pause in typing. */
const letzte: { html: string; rein: string }[] = [];
const GEMERKT = 6;

/** HTML that this page has made itself, of plain text, needs no cleaning. */
export function merkeRein(rein: string, html = rein): string {
  letzte.unshift({ html, rein });
  letzte.length = Math.min(letzte.length, GEMERKT);
  return rein;
}

export function bereinigen(html: string): string {
  const bekannt = letzte.find((l) => l.html === html || l.rein === html);
  return bekannt ? bekannt.rein : merkeRein(bereinige(html), html);
}

function bereinige(html: string): string {
  const rein = document.implementation.createHTMLDocument("");
  reinige(liesFremdes(html).documentElement, rein.body, rein);
  // Without the elements taken out, some tags mean something else. Reading them once more leaves no end tag
  // that would close an element around this HTML, such as the quotation it stands in.
  return new DOMParser().parseFromString(rein.body.innerHTML, "text/html").body.innerHTML;
}

/** Images that only the original message holds become their alternative text. */
export function ohneInnereBilder(html: string): string {
  if (!/cid:/i.test(html)) return html;
  const dok = liesFremdes(html);
  for (const bild of dok.querySelectorAll("img")) {
    if (/^\s*cid:/i.test(bild.getAttribute("src") ?? "")) bild.replaceWith(bild.getAttribute("alt") ?? "");
  }
  return dok.body.innerHTML;
}
