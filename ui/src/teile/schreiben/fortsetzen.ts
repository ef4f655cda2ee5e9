// A letter that another program has begun. Whatever the editor's own elements can't hold stays as it came.

import { angabenIn, ausgeblendet } from "../../grund/gestalt";
import { absatzform } from "./absatzform";
import { EIGENES_ZITAT } from "./fertig";
import { alsStile, benenneUm, brichUm, formeText, nenneBloecke, trenneAbsaetze } from "./zwischenablage";

/** The elements of the editor, and such as only hold them together. */
const GEHALTENE =
  "p, div, br, hr, span, a, b, strong, i, em, u, s, strike, del, sub, sup, img, ul, ol, li, h1, h2, h3, wbr, section, article, main";
const BLOECKE = "p, div, ul, ol, li, h1, h2, h3, hr, table, blockquote, pre, section, article, main";
/** What only holds others together. */
const HUELLEN = "div, section, article, main";
/** What the editor keeps of a style, and what no reader misses. */
const GEHALTENE_STILE =
  /^(?:-|mso-|color$|font|line-|letter-spacing$|overflow-wrap$|word-|text-(?:decoration|size|autospace)|caret|orphans$|widows$|page$|tab-|hyphens$|unicode-bidi$)/;
/** A paragraph says where it stands, and a piece of a line what is behind it. */
const IM_BLOCK = /^(?:margin|text-align$|text-indent$|direction$|list-style|white-space$)/;
const IN_DER_ZEILE = /^(?:background(?:-color)?|white-space)$/;
const NICHTS =
  /^(?:0[a-z]*|none|normal|auto|block|inline|static|baseline|super|sub|visible|ltr|100%|transparent|white|#fff(?:fff)?|medium none|initial|inherit|\s)+(?:!.*)?$/i;

const behaeltStil = (e: Element): boolean =>
  e.matches("img") ||
  angabenIn(e.getAttribute("style") ?? "").every(
    ({ name, wert }) =>
      GEHALTENE_STILE.test(name) ||
      (e.matches(BLOECKE) ? IM_BLOCK : IN_DER_ZEILE).test(name) ||
      NICHTS.test(wert),
  );

/** Its lists have entries alone, and these begin with a line. */
const istFremdeListe = (e: Element): boolean =>
  e.hasAttribute("reversed") ||
  [...e.children].some((kind) => !kind.matches("li") || kind.matches(":has(> :is(h1, h2, h3, hr))"));

/** Whether the editor shows it as it is. */
function passt(e: Element): boolean {
  if (!e.matches(GEHALTENE) || ausgeblendet(e) || !behaeltStil(e)) return false;
  if (e.matches("ul, ol") && istFremdeListe(e)) return false;
  // Columns stand where their tabs say.
  if (e.matches("[style*=white-space]") && e.textContent.includes("\t")) return false;
  return [...e.children].every(passt);
}

const endetZeile = (e: Node | null): boolean =>
  !e || (e instanceof Element && (e.matches(`br, ${BLOECKE}`) || e.hasAttribute("data-qd-zitat")));

/** An element with all that stands in its line, and with that line's end. */
function zeileUm(e: Element): ChildNode[] {
  const zeile: ChildNode[] = [e];
  if (endetZeile(e)) return zeile;
  while (!endetZeile(zeile[0]!.previousSibling)) zeile.unshift(zeile[0]!.previousSibling!);
  while (!endetZeile(zeile.at(-1)!.nextSibling)) zeile.push(zeile.at(-1)!.nextSibling!);
  const ende = zeile.at(-1)!.nextSibling;
  return ende?.nodeName === "BR" ? [...zeile, ende] : zeile;
}

function macheInseln(eltern: Element): void {
  for (const kind of [...eltern.children] as HTMLElement[]) {
    if (kind.parentElement !== eltern || kind.matches("table, [data-qd-zitat]") || passt(kind)) continue;
    if (kind.matches("blockquote")) {
      if (kind.getAttribute("style") === EIGENES_ZITAT && [...kind.children].every(passt)) continue;
      kind.setAttribute("data-qd-zitat", "");
    } else if (
      kind.matches(HUELLEN) &&
      behaeltStil(kind) &&
      !absatzform(kind) &&
      kind.querySelector(`br, ${BLOECKE}`)
    ) {
      macheInseln(kind);
    } else {
      const insel = document.createElement("div");
      insel.setAttribute("data-qd-zitat", "tabelle");
      const zeile = zeileUm(kind);
      zeile[0]!.before(insel);
      insel.append(...zeile);
    }
  }
}

/** For somebody who goes on in it: what stands there already says the same as before. `html`: clean. */
export function bewahrt(html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  macheInseln(body);
  return body.innerHTML;
}

/** The same for a letter, in which each line is a paragraph. */
export function fortzusetzen(html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  alsStile(body);
  macheInseln(body);
  brichUm(body);
  nenneBloecke(body);
  trenneAbsaetze(body);
  // What a letter has anyway.
  formeText(
    body,
    ["color", "font-family", "font-size"],
    (wert) => !/^(?:black|windowtext|rgb\(0, 0, 0\)|"?calibri\b.*|11pt)$/i.test(wert),
  );
  // The editor's paragraphs say where they stand, and its lines are such.
  for (const zeile of body.querySelectorAll<HTMLElement>(
    "div[style]:not([data-qd-zitat], [data-qd-zitat] *)",
  ))
    if (absatzform(zeile) && !zeile.querySelector(BLOECKE)) benenneUm(zeile, "p");
  return body.innerHTML;
}
