// Cleans HTML from outside before it enters an editor of this page: pasted text,
// quoted mails, stored notes. The program cleans signatures by the same list.

import HTML from "../../gemeinsam/html.json";
import { istBriefbild } from "./briefbilder";
import { ausgeblendet, liesFremdes } from "./fremd";

/** A message may have more while it is only read. */
export const FUER_EDITOREN = { elemente: Object.values(HTML.elemente).flat(), attribute: HTML.attribute };
const ELEMENTE = new Set(FUER_EDITOREN.elemente);
const MIT_INHALT_WEG = new Set([
  "script",
  "style",
  "template",
  "noscript",
  "title",
  "iframe",
  "object",
  "svg",
  "math",
]);
const ATTRIBUTE = new Set(FUER_EDITOREN.attribute);
const WEITERE: Record<string, readonly string[]> = HTML.weitereAttribute;
export const STILE: ReadonlySet<string> = new Set(HTML.stile);
const ADRESSEN = new RegExp(`^(${HTML.adressen.join("|")}):`);
const DATENBILD = new RegExp(`^data:image/(${HTML.bilder.join("|")});base64,`, "i");

/** False when a style could load something or hide what it does. */
export function harmlos(stil: string): boolean {
  return !/url|expression|[@\\]|\/\*/i.test(stil);
}

/** Office programs name the colour of a cell in the short form. */
const KURZER_GRUND = /^background\s*:\s*(#[\da-f]+|rgba?\([^()]*\)|(?!none\b)[a-z]+).*$/i;

/** A style attribute with the harmless declarations only; null when nothing remains. */
function reinerStil(stil: string): string | null {
  if (!harmlos(stil)) return null;
  const reste = stil
    .split(";")
    .map((teil) => teil.trim().replace(KURZER_GRUND, "background-color: $1"))
    .filter((teil) =>
      STILE.has(
        teil
          .slice(0, Math.max(0, teil.indexOf(":")))
          .trim()
          .toLowerCase(),
      ),
    );
  return reste.length ? reste.join("; ") : null;
}

function darfAdresse(element: string, attribut: string, wert: string): boolean {
  if (element === "img" && attribut === "src" && (DATENBILD.test(wert) || istBriefbild(wert))) return true;
  // Browsers skip these characters when they read the scheme.
  const gelesen = wert.replace(/^[\u0000-\u0020]+|[\t\n\r]/g, "").toLowerCase();
  return ADRESSEN.test(gelesen);
}

function reinesAttribut(element: string, name: string, wert: string): string | null {
  if (!ATTRIBUTE.has(name) && !WEITERE[element]?.includes(name)) return null;
  if (name === "style") return reinerStil(wert);
  if (name === "href" || name === "src" || name === "cite")
    return darfAdresse(element, name, wert) ? wert : null;
  return wert;
}

function reinige(knoten: Node, ziel: Node, dok: Document): void {
  for (const kind of knoten.childNodes) {
    if (kind.nodeType === Node.TEXT_NODE) {
      ziel.appendChild(dok.createTextNode(kind.nodeValue ?? ""));
      continue;
    }
    if (!(kind instanceof Element)) continue;
    const name = kind.localName;
    // What the reader never saw must not appear in his answer.
    if (MIT_INHALT_WEG.has(name) || ausgeblendet(kind)) continue;
    if (!ELEMENTE.has(name)) {
      reinige(kind, ziel, dok);
      continue;
    }
    const neu = dok.createElement(name);
    for (const a of kind.attributes) {
      const wert = reinesAttribut(name, a.name, a.value);
      if (wert !== null) neu.setAttribute(a.name, wert);
    }
    reinige(kind, neu, dok);
    ziel.appendChild(neu);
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
  const quelle = liesFremdes(html);
  const rein = document.implementation.createHTMLDocument("");
  reinige(quelle.body, rein.body, rein);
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
