// Moves the rules of a document's style elements to the elements they mean. Quoted mail and
// pasted text lose their style elements, and with them, without this, much of their form.

import { liesFremdes } from "./fremd";

const HOECHSTENS = 1500;
/** Characters that all rules together may add: a small mail could otherwise grow to hundreds of megabytes. */
const HOECHSTENS_TEXT = 2_000_000;

const anzahl = (wahl: string, was: RegExp) => wahl.match(was)?.length ?? 0;
/** Ids count more than classes, and those more than elements. */
const rang = (wahl: string) =>
  10_000 * anzahl(wahl, /#/g) + 100 * anzahl(wahl, /[.[:]/g) + anzahl(wahl, /(?<![\w.#:[-])[a-z]/gi);

/** Those that hold here and now, as where the message is read. */
function* geltende(alle: CSSRuleList): Generator<CSSStyleRule> {
  for (const r of alle)
    if (r instanceof CSSStyleRule) yield r;
    else if (r instanceof CSSMediaRule && matchMedia(r.media.mediaText).matches) yield* geltende(r.cssRules);
}

/** For whom, and what; the strongest last. */
function regeln(dok: Document): { wahl: string; text: string }[] {
  const alle: { wahl: string; text: string }[] = [];
  for (const stil of dok.querySelectorAll("style")) {
    const blatt = new CSSStyleSheet();
    // Office programs wrap their rules in a comment.
    blatt.replaceSync((stil.textContent ?? "").replace(/<!--|-->/g, ""));
    for (const r of geltende(blatt.cssRules)) {
      if (!r.style.cssText) continue;
      const einzelne = r.selectorText.includes("(") ? [r.selectorText] : r.selectorText.split(",");
      alle.push(...einzelne.map((wahl) => ({ wahl, text: `${r.style.cssText} ` })));
    }
  }
  return alle.slice(0, HOECHSTENS).sort((a, b) => rang(a.wahl) - rang(b.wahl));
}

function elemente(dok: Document, wahl: string): Iterable<Element> & { length: number } {
  try {
    return dok.querySelectorAll(wahl);
  } catch {
    return []; // a style sheet may declare namespaces, which are unknown here
  }
}

export function mitInnerenStilen(html: string): string {
  if (!/<style/i.test(html)) return html;
  const dok = liesFremdes(html);
  const stile = new Map<Element, string>();
  let platz = HOECHSTENS_TEXT;
  for (const { wahl, text } of regeln(dok)) {
    const gemeinte = elemente(dok, wahl);
    platz -= gemeinte.length * text.length;
    if (platz < 0) break;
    for (const e of gemeinte) stile.set(e, (stile.get(e) ?? "") + text);
  }
  for (const [e, text] of stile) e.setAttribute("style", text + (e.getAttribute("style") ?? ""));
  return dok.body.outerHTML;
}
