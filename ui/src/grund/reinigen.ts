// Cleans HTML from outside before it enters an editor of this page: pasted text,
// quoted mails, stored notes. The program cleans signatures by the same list.

import HTML from "../../gemeinsam/html.json";
import { ALS_BLOCK, istWeitesRaster, zuVielGemaltes } from "./aufwand";
import { istBriefbild } from "./briefbilder";
import { liesFremdes } from "./fremd";
import {
  angabenIn,
  ausgeblendet,
  FUNKTION,
  gehoben,
  istBlock,
  schwebt,
  sichtbarkeit,
  type Sichtbarkeit,
} from "./gestalt";

/** A message may have more while it is only read. */
export const FUER_EDITOREN = {
  elemente: [...Object.values(HTML.elemente).flat(), "caption", "col", "colgroup", "nobr"],
  attribute: HTML.attribute,
};
const ELEMENTE = new Set(FUER_EDITOREN.elemente);
const ATTRIBUTE = new Set(FUER_EDITOREN.attribute);
const OHNE_TEXT = `annotation, annotation-xml, applet, area, audio, base, defs, desc, embed, frameset, head, iframe, link, meta, metadata,
  noembed, noframes, noscript, object, param, script, source, style, template, title, track, video`;
const DATENBILD = new RegExp(`^data:image/(${HTML.bilder.join("|")});base64,`, "i");

/** What leaves its place, covers or fakes something else, or takes the window long. */
const STILE_WEG = new RegExp(`^(?:-[a-z]+-)?(?:${HTML.stileWeg.join("|")})(?:-|$)|^--`);
/** A picture that the style itself holds. */
const STILBILD = new RegExp(
  String.raw`(?<![\w-])url\(\s*(["']?)data:image/(?:${HTML.bilder.join("|")});base64,[\w+/=]*\1\s*\)`,
  "gi",
);
/** Only a function can load something, and those that can't are known. */
const laedt = (wert: string): boolean =>
  [...wert.replace(STILBILD, " ").matchAll(/(?<![\w-])([\w-]+)\(/g)].some(
    ([, name]) => !HTML.funktionen.includes(name!.toLowerCase()),
  );

/** A style without what does more than look like something; null when nothing remains. */
function reinerStil(stil: string): string | null {
  const reste = angabenIn(stil).flatMap(({ name, wert, text }) => {
    if (STILE_WEG.test(name) || /[\\@<]|\/\*/.test(text)) return [];
    if (name.includes("margin") && wert.includes("-")) return []; // it would lie over others
    if ((name.startsWith("grid") && istWeitesRaster(wert)) || zuVielGemaltes(text)) return [];
    // Beside a picture may stand a colour.
    const istGrund = name.startsWith("background");
    const rein = istGrund ? text.replace(FUNKTION, (ganz) => (laedt(ganz) ? "none" : ganz)) : text;
    return laedt(rein) ? [] : rein;
  });
  return reste.length ? reste.join("; ") : null;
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

/** Other addresses start a program. They can be read where the link was, unless only its writer's device knows them. */
const LESBAR = /^(?!about:|data:|(?:java|vb)script:|x-)[a-z][a-z\d+.-]*:./is;

function nenneZiel(link: Element, kopie: Element): void {
  const ziel = link.getAttribute("href") ?? "";
  if (!darfHin(ziel) && LESBAR.test(gelesen(ziel)) && !link.textContent.includes(ziel))
    kopie.append(` <${ziel}>`);
}

function reinesAttribut(element: string, name: string, wert: string): string | null {
  if (name === "background") return DATENBILD.test(wert) ? wert : null;
  if (!ATTRIBUTE.has(name)) return null;
  if (name === "style") return reinerStil(wert);
  if (name === "href" && element === "a") return darfHin(ganzeAdresse(wert)) ? ganzeAdresse(wert) : null;
  if (name === "src" && element === "img" && (DATENBILD.test(wert) || istBriefbild(wert))) return wert;
  if (name === "href" || name === "src" || name === "cite") return ADRESSEN.test(gelesen(wert)) ? wert : null;
  return wert;
}

const WEISS = ["#fff", "white", "rgb(255"]
  .flatMap((f) => [`[style*="color:${f}" i]`, `[style*="color: ${f}" i]`, `[color^="${f}" i]`])
  .join();
const ERSATZGRUND = "#5f626c";

/** Pictures behind a text don't come along or lie elsewhere, nor do colours by another name. White letters can't be read without a ground. */
function gibGrund(neu: HTMLElement, alt: Element): void {
  const hatteGrund =
    alt.hasAttribute("background") ||
    /background[^;]*\(/i.test(alt.getAttribute("style") ?? "") ||
    (schwebt(alt) && !alt.closest("[bgcolor], [style*=background]"));
  if (
    !hatteGrund ||
    neu.hasAttribute("bgcolor") ||
    !/^(initial|transparent)?$/.test(neu.style.backgroundColor)
  )
    return;
  if (alt.matches(WEISS) || alt.querySelector(WEISS)) neu.style.backgroundColor = ERSATZGRUND;
}

const ZEICHEN: Record<string, string> = { mfrac: "/", msup: "^", msub: "_" };
/** What formulas and drawings say. */
function worteIn(knoten: Node): string {
  if (!(knoten instanceof Element)) return knoten instanceof Text ? knoten.data.trim() : "";
  if (knoten.matches(OHNE_TEXT) || ausgeblendet(knoten)) return "";
  const worte = [...knoten.childNodes].map(worteIn).filter(Boolean);
  return worte.join(ZEICHEN[knoten.localName] ?? " ");
}

/** `sicht`: null for one's own text, in which what isn't shown stays, and stays hidden. */
function reinige(knoten: Element, ziel: Element, dok: Document, sicht: Sichtbarkeit | null): void {
  for (const kind of knoten.childNodes) {
    const unsichtbar = sicht && (sicht.verborgen || sicht.winzig);
    if (kind instanceof Text && !unsichtbar) ziel.appendChild(dok.createTextNode(kind.data));
    // What the reader never saw must not appear in his answer.
    if (!(kind instanceof Element) || kind.matches(OHNE_TEXT)) continue;
    const versteckt = ausgeblendet(kind);
    if (versteckt && sicht) continue;
    if (!(kind instanceof HTMLElement)) {
      if (!unsichtbar) ziel.appendChild(dok.createTextNode(worteIn(kind)));
      continue;
    }
    if (kind instanceof HTMLImageElement && sicht?.verborgen) continue;
    const name = ELEMENTE.has(kind.localName) ? kind.localName : istBlock(kind) ? "div" : "span";
    const neu = dok.createElement(name);
    for (const a of kind.attributes) {
      const wert = reinesAttribut(name, a.name, a.value);
      if (wert !== null) neu.setAttribute(a.name, wert);
    }
    // It loses its place, and must not run into others.
    if (HTML.elemente.zeile.includes(name)) {
      if (schwebt(kind)) neu.style.display = "block";
      const hoehe = gehoben(kind);
      if (hoehe) neu.style.verticalAlign = hoehe;
    }
    if (kind.hasAttribute(ALS_BLOCK)) neu.style.setProperty("display", "block", "important");
    if (versteckt) neu.style.display = "none";
    gibGrund(neu, kind);
    reinige(kind, neu, dok, sicht && sichtbarkeit(kind, sicht));
    if (name === "a" && neu.textContent) nenneZiel(kind, neu);
    const huelle = kind.localName === "body" || (name !== kind.localName && !neu.hasChildNodes());
    if (huelle && !neu.attributes.length) ziel.append(...neu.childNodes);
    else ziel.appendChild(neu);
  }
}

/** The latest texts and what became of them. A long quotation is asked for again with each pause in typing. */
const letzte: { html: string; rein: string; eigenes?: boolean }[] = [];
const GEMERKT = 6;

/** HTML that this page has made itself, of plain text, needs no cleaning. */
export function merkeRein(rein: string, html = rein, eigenes?: boolean): string {
  letzte.unshift({ html, rein, eigenes });
  letzte.length = Math.min(letzte.length, GEMERKT);
  return rein;
}

/** `eigenes`: the user has written it, here or elsewhere. None of it is cut, not even what nobody sees. */
export function bereinigen(html: string, eigenes = false): string {
  const bekannt = letzte.find(
    (l) => (l.html === html || l.rein === html) && (l.eigenes ?? eigenes) === eigenes,
  );
  return bekannt ? bekannt.rein : merkeRein(bereinige(html, eigenes), html, eigenes);
}

function bereinige(html: string, eigenes: boolean): string {
  const quelle = liesFremdes(html);
  const rein = document.implementation.createHTMLDocument("");
  for (const [name, stil] of [
    ["bgcolor", "background-color"],
    ["text", "color"],
  ] as const) {
    const wert = quelle.body.getAttribute(name);
    if (wert && !quelle.body.style.getPropertyValue(stil)) quelle.body.style.setProperty(stil, wert);
  }
  reinige(quelle.documentElement, rein.body, rein, eigenes ? null : { verborgen: false, winzig: false });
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
