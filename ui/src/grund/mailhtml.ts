// Turns the HTML of a received message into the document of its frame. The frame runs no scripts, and only what is
// known to do nothing but look like something gets there: browsers learn new elements every year.

import {
  ALS_BLOCK,
  hatVieleSchriften,
  hatWeitesRaster,
  MATHML,
  OHNE_ANTEIL,
  ohneVorrang,
  zuVielGemaltesIn,
} from "./aufwand";
import { bombensucher, punkteIn } from "./bildbomben";
import { trenneEndloses } from "./endlos";
import { helleAuf, istGestaltet } from "./farben";
import { liesFremdes, mitStilen } from "./fremd";
import { ausgeblendet } from "./gestalt";
import { FUER_EDITOREN, ganzeAdresse } from "./reinigen";
import { klartext } from "./text";

const worte = (text: string) => text.trim().split(/\s+/);
/** All others leave their text. */
const ELEMENTE = new Set([
  ...FUER_EDITOREN.elemente,
  ...worte(`html head body style abbr acronym address area article aside bdi bdo caption cite dd details dfn dir dl dt
    fieldset figcaption figure footer header ins kbd label legend main map menu nav nobr q rp rt ruby samp section
    summary time tt var wbr`),
]);
const FORMEL = new Set(
  worte(`math mfrac mi mmultiscripts mn mo mover mpadded mphantom mprescripts mroot mrow ms mspace msqrt mstyle msub
    msubsup msup mtable mtd mtext mtr munder munderover`),
);
const ATTRIBUTE = new Set([
  ...FUER_EDITOREN.attribute,
  ...worte(`alink background class cols compact coords datetime hidden id lang leftmargin link marginheight marginwidth
    name noshade open reversed role shape sizes srcset text topmargin usemap vlink`),
  ...worte("displaystyle linethickness mathvariant stretchy"),
  ALS_BLOCK,
  OHNE_ANTEIL,
]);
const OHNE_TEXT =
  "script,noscript,template,title,iframe,frameset,noframes,noembed,object,applet,video,audio,annotation,annotation-xml";
const LINK = /^(https?|mailto|tel):/i;

/** A drawing can be much more than that: as a picture it has no links, no scripts and no way out. */
function alsBild(zeichnung: SVGElement): Element {
  const bild = zeichnung.ownerDocument.createElement("img");
  for (const name of ["width", "height", "style", "class", "hidden"]) {
    const wert = zeichnung.getAttribute(name);
    if (wert !== null) bild.setAttribute(name, wert);
  }
  const text = mitStilen(new XMLSerializer().serializeToString(zeichnung));
  bild.setAttribute("src", `data:image/svg+xml,${encodeURIComponent(text)}`);
  return bild;
}

function lasseInhalt(e: Element): void {
  const inhalt = e.ownerDocument.createDocumentFragment();
  while (e.firstChild) inhalt.append(e.firstChild);
  e.replaceWith(inhalt);
}

/** Takes out what isn't allowed. */
function siebe(dok: Document): void {
  for (const e of dok.querySelectorAll(OHNE_TEXT)) e.remove();
  for (const e of dok.querySelectorAll<SVGElement>("svg:not(svg *)")) e.replaceWith(alsBild(e));
  // With HTML in them, formulas could mean something else when they are read again.
  for (const e of dok.querySelectorAll("math *")) if (e.namespaceURI !== MATHML) lasseInhalt(e);
  for (const e of dok.querySelectorAll("*")) {
    if (!(e.namespaceURI === MATHML ? FORMEL : ELEMENTE).has(e.localName)) {
      if (ausgeblendet(e)) e.remove();
      else lasseInhalt(e);
      continue;
    }
    const istLink = e.matches("a, area");
    for (const name of e.getAttributeNames())
      if (!(name === "href" ? istLink : ATTRIBUTE.has(name))) e.removeAttribute(name);
  }
}

// Without its own policy a mail could reach the media server on this machine,
// which the policy of the program's pages admits.
const KOPF = `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data: https:; style-src 'unsafe-inline'; font-src data:"><meta name="referrer" content="no-referrer"><base target="_blank">`;

// The frame is as high as its content. A scroll bar that comes while it grows would wrap the text anew.
// With the first word that it hyphenates by itself, the browser reads a dictionary: the window stands still for it.
const STIL = `
html,body{height:auto!important;min-height:0!important}
html{overflow:auto hidden!important}
body{margin:0;font:14px/1.5 Arial,"Liberation Sans",sans-serif;overflow-wrap:break-word}
img{max-width:100%}
pre{white-space:pre-wrap}
*{hyphens:manual!important}
.qd-bildplatz{display:inline-block;box-sizing:border-box;max-width:100%;padding:6px 10px;border:1px solid;border-radius:4px;font:12px/1.4 Arial,"Liberation Sans",sans-serif;overflow:hidden;text-overflow:ellipsis}`;
// These may take the window minutes. What is important in the first layer is stronger than any rule of the mail.
const OHNE_AUFWAND =
  "columns:auto!important;text-shadow:none!important;filter:none!important;backdrop-filter:none!important;-webkit-box-reflect:none!important;text-wrap-style:auto!important;writing-mode:horizontal-tb!important;";
const HELL = `:root{color-scheme:light;background:#fff}body{color:#1c1d21}
.qd-bildplatz{border-color:#dcdee5;background:#f6f6f8;color:#5f626c}`;
const DUNKEL = `:root{color-scheme:dark;background:transparent}body{color:#eee}a{color:#a99af2}
.qd-bildplatz{border-color:#444;background:#24262d;color:#9da1ab}`;

// The text begins where the subject above it does. A designed page keeps its own edges.
const SCHLICHT = `body{margin:0!important;padding:0!important}
body>:first-child,body>:first-child>:first-child,body>:first-child>:first-child>:first-child{margin-top:0!important}`;

/**
 * Its text may say anything; where it leads stands in the hint, which neither the mail's own hints nor letters that
 * only look like others take away.
 */
function nenneZiel(link: Element, ziel: string): void {
  link.setAttribute("title", URL.canParse(ziel) ? new URL(ziel).href : ziel);
}

/** Stands where a picture would be. */
export function bildplatz(dok: Document, bild: Element): Element {
  const platz = dok.createElement("span");
  platz.className = "qd-bildplatz";
  platz.textContent = bild.getAttribute("alt")?.trim() || "Bild";
  return platz;
}

/** To unpack a picture with more pixels holds the window. */
const GROSS = 10_000_000;
const FOTO = /^data:image\/[a-z]+;base64,/i;
export const istGross = (adresse: string): boolean => FOTO.test(adresse) && punkteIn(adresse) > GROSS;
/** Says which of the large pictures belongs there. */
export const GROSSES = "data-qd-grosses";

/**
 * A link to a place in the message leads nowhere by itself, since its document was written into the frame. So it comes
 * as all others do, with the address of this page. Answers whether it was one.
 */
export function springe(adresse: string): boolean {
  if (!adresse.startsWith(`${location.protocol}//${location.host}/`)) return false;
  const rahmen = document.activeElement;
  const dok = rahmen instanceof HTMLIFrameElement ? rahmen.contentDocument : null;
  const marke = CSS.escape(klartext(adresse.split("#", 2)[1] ?? ""));
  const stelle = dok?.querySelector(`[id="${marke}"], a[name="${marke}"]`);
  (stelle ?? (/^(top)?$/i.test(marke) ? dok?.documentElement : null))?.scrollIntoView();
  return true;
}

export interface Maildokument {
  html: string;
  /** The addresses of pictures that are put in later, one by one. */
  grosse: readonly string[];
  /** It has colours of its own, which no theme may change. */
  gestaltet: boolean;
}

/** `bilder`: what the HTML names "qd:0", "qd:1" and so on. */
export function maildokument(html: string, dunkel = false, bilder: readonly string[] = []): Maildokument {
  const dok = liesFremdes(html);
  siebe(dok);
  const gestaltet = istGestaltet(dok);
  for (const e of dok.querySelectorAll("a [title]")) e.removeAttribute("title");
  for (const e of dok.querySelectorAll("a, area")) {
    const genannt = e.getAttribute("href")?.trim();
    if (genannt === undefined) continue;
    const ziel = ganzeAdresse(genannt);
    const hinaus = LINK.test(ziel);
    e.setAttribute("href", ziel);
    if (hinaus || ziel.startsWith("#")) e.setAttribute("target", "_blank");
    else e.removeAttribute("href");
    if (hinaus) nenneZiel(e, ziel);
  }
  const grosse: string[] = [];
  const istBombe = bombensucher();
  for (const bild of dok.querySelectorAll("img")) {
    const genannt = bild.getAttribute("src") ?? "";
    const eigenes = bilder[Number(/^qd:(\d+)$/.exec(genannt)?.[1])];
    const adresse = eigenes ?? genannt;
    if (/^\s*cid:/i.test(adresse) || (eigenes && istBombe(eigenes))) bild.replaceWith(bildplatz(dok, bild));
    else if (eigenes || istGross(adresse)) {
      bild.removeAttribute("src");
      bild.setAttribute(GROSSES, String(grosse.push(adresse) - 1));
    }
  }
  for (const e of dok.querySelectorAll('[style*="!"]')) {
    const stil = e.getAttribute("style")!;
    if (/column|shadow|gradient|filter|wrap|writing|grid|font|\\|\/\*/i.test(stil))
      e.setAttribute("style", ohneVorrang(stil));
  }
  trenneEndloses(dok.body);
  const imDunkeln = dunkel && !gestaltet;
  if (imDunkeln) helleAuf(dok);
  const stile = mitStilen([...dok.head.querySelectorAll("style")].map((s) => s.outerHTML).join(""));
  const text = mitStilen(dok.body.outerHTML);
  const gemaltes = zuVielGemaltesIn(stile + text)
    .map((name) => `${name}:none!important;`)
    .join("");
  const raster = hatWeitesRaster(stile + text) ? "grid:none!important;grid-area:auto!important;" : "";
  const schrift = hatVieleSchriften(stile + text) ? "font-family:Arial,sans-serif!important;" : "";
  const eigene = `<style>@layer qd{*,::before,::after{${OHNE_AUFWAND}${gemaltes}${raster}${schrift}}[${ALS_BLOCK}]{display:block!important}[${OHNE_ANTEIL}]{height:auto!important;min-height:0!important;max-height:none!important;padding:0!important}}${STIL}${imDunkeln ? DUNKEL : HELL}${gestaltet ? "" : SCHLICHT}</style>`;
  return {
    html: `<!doctype html><html lang="de"><head>${KOPF}${eigene}${stile}</head>${text}</html>`,
    grosse,
    gestaltet,
  };
}
