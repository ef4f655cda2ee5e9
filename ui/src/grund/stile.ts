// Moves the rules of a document's style elements to the elements they mean. Quoted mail and
// pasted text lose their style elements, and with them, without this, much of their form.

import { liesFremdes } from "./fremd";
import { reinerStil } from "./reinigen";

/** Characters that all rules together may add: a small mail could otherwise grow to hundreds of megabytes. */
const HOECHSTENS_TEXT = 2_000_000;

const anzahl = (wahl: string, was: RegExp) => wahl.match(was)?.length ?? 0;
/** Ids count more than classes, and those more than elements. */
const rang = (wahl: string) =>
  10_000 * anzahl(wahl, /#/g) + 100 * anzahl(wahl, /[.[:]/g) + anzahl(wahl, /(?<![\w.#:[-])[a-z]/gi);

/** For whom, and what. */
interface Regel {
  wahl: string;
  text: string;
}

/** Those that hold where the message is read. It goes out on white paper, however dark the window is. */
function* geltende(alle: Iterable<CSSRule>): Generator<Regel> {
  for (const r of alle)
    if (r instanceof CSSMediaRule) {
      const { mediaText } = r.media;
      if (!/scheme:\s*dark/i.test(mediaText) && matchMedia(mediaText).matches) yield* geltende(r.cssRules);
    } else if (r instanceof CSSStyleRule) {
      const text = reinerStil(r.style.cssText);
      const einzelne = r.selectorText.includes("(") ? [r.selectorText] : r.selectorText.split(",");
      if (text) for (const wahl of einzelne) yield { wahl, text: `${text}; ` };
    }
}

/** The strongest last. */
function regeln(dok: Document): Regel[] {
  return [...dok.querySelectorAll("style")]
    .flatMap((stil) => {
      const blatt = new CSSStyleSheet();
      // Office programs wrap their rules in a comment.
      blatt.replaceSync((stil.textContent ?? "").replace(/<!--|-->/g, ""));
      return [...geltende(blatt.cssRules)];
    })
    .sort((a, b) => rang(a.wahl) - rang(b.wahl));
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
    const laenge = gemeinte.length * text.length;
    if (laenge > platz / 2) continue; // the others have room as well, such as those that hide something
    platz -= laenge;
    for (const e of gemeinte) stile.set(e, (stile.get(e) ?? "") + text);
  }
  for (const [e, text] of stile) e.setAttribute("style", text + (e.getAttribute("style") ?? ""));
  return dok.body.outerHTML;
}
