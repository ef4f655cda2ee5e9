// Moves the rules of a document's style elements to the elements they mean. Quoted mail and
// pasted text lose their style elements, and with them, without this, much of their form.

import { liesFremdes } from "./fremd";
import { STILE, harmlos } from "./reinigen";

const HOECHSTENS = 1500;
/** Characters that all rules together may add: a small mail could otherwise grow to hundreds of megabytes. */
const HOECHSTENS_TEXT = 2_000_000;

function regeln(dok: Document): CSSStyleRule[] {
  const alle: CSSStyleRule[] = [];
  for (const stil of dok.querySelectorAll("style")) {
    const blatt = new CSSStyleSheet();
    // Office programs wrap their rules in a comment.
    blatt.replaceSync((stil.textContent ?? "").replace(/<!--|-->/g, ""));
    for (const r of blatt.cssRules) if (r instanceof CSSStyleRule) alle.push(r);
  }
  return alle.slice(0, HOECHSTENS);
}

function elemente(dok: Document, wahl: string): Iterable<Element> & { length: number } {
  try {
    return dok.body.querySelectorAll(wahl);
  } catch {
    return []; // a style sheet may declare namespaces, which are unknown here
  }
}

export function mitInnerenStilen(html: string): string {
  if (!/<style/i.test(html)) return html;
  const dok = liesFremdes(html);
  const stile = new Map<Element, string>();
  let platz = HOECHSTENS_TEXT;
  for (const regel of regeln(dok)) {
    const wert = (name: string) => regel.style.getPropertyValue(name);
    const text = [...STILE, "display"]
      // "margin" says it for all four sides.
      .filter((name) => !/-(top|right|bottom|left)$/.test(name) || !wert(name.replace(/-\w+$/, "")))
      .map((name) => [name, wert(name)] as const)
      .filter(([, w]) => w && harmlos(w))
      .map(([name, w]) => `${name}: ${w}; `)
      .join("");
    if (!text) continue;
    const gemeinte = elemente(dok, regel.selectorText);
    platz -= gemeinte.length * text.length;
    if (platz < 0) break;
    for (const e of gemeinte) stile.set(e, (stile.get(e) ?? "") + text);
  }
  for (const [e, text] of stile) e.setAttribute("style", text + (e.getAttribute("style") ?? ""));
  return dok.body.innerHTML;
}
