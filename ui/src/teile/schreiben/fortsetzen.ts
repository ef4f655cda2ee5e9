// A letter that another program has begun. Whatever the editor's own elements can't hold stays as it came.

import { angabenIn } from "../../grund/gestalt";
import { absatzform } from "./absatzform";
import { EIGENES_ZITAT } from "./fertig";
import { alsStile, benenneUm, brichUm, formeText, nenneBloecke, trenneAbsaetze } from "./zwischenablage";

/** The elements of the editor, and such as only hold them together. */
const GEHALTENE =
  "p, div, br, hr, span, a, b, strong, i, em, u, s, strike, del, sub, sup, img, ul, ol, li, h1, h2, h3, wbr, section, article, main";
const BLOECKE = "p, div, ul, ol, li, h1, h2, h3, hr, table, blockquote, pre";
/** What shows where a block begins and ends, or what stands beside it. */
const RAHMEN =
  /^(?:border|background|padding|float|width|height|max-width|display|columns|outline|box-shadow)/;
const NICHTS =
  /^(?:0[a-z]*|none|auto|block|100%|transparent|white|#fff(?:fff)?|medium none|initial|inherit|\s)+(?:!.*)?$/i;

const hatRahmen = (e: Element): boolean =>
  angabenIn(e.getAttribute("style") ?? "").some((a) => RAHMEN.test(a.name) && !NICHTS.test(a.wert));

/** Whether the editor shows it as it is. */
function passt(e: Element): boolean {
  if (!e.matches(GEHALTENE)) return false;
  if (e.matches(BLOECKE) && hatRahmen(e)) return false;
  return [...e.children].every(passt);
}

function macheInseln(eltern: Element): void {
  for (const kind of [...eltern.children] as HTMLElement[]) {
    if (kind.matches("table, [data-qd-zitat]") || passt(kind)) continue;
    if (kind.matches("blockquote")) {
      if (kind.getAttribute("style") === EIGENES_ZITAT && [...kind.children].every(passt)) continue;
      kind.setAttribute("data-qd-zitat", "");
    } else if (
      kind.matches(GEHALTENE) &&
      !hatRahmen(kind) &&
      !absatzform(kind) &&
      kind.querySelector(BLOECKE)
    ) {
      macheInseln(kind);
    } else {
      const insel = document.createElement("div");
      insel.setAttribute("data-qd-zitat", "tabelle");
      kind.replaceWith(insel);
      insel.append(kind);
    }
  }
}

/** `html`: clean. */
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
