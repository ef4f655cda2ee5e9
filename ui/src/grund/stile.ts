// Moves the rules of a document's style elements to the elements they mean. Quoted mail and
// pasted text lose their style elements, and with them, without this, much of their form.

import { schlichteGruppen } from "./aufwand";
import { schreibeErzeugtes } from "./erzeugtes";
import { liesFremdes } from "./fremd";

/** So many rules, and more in a short mail: as many comparisons of elements with rules a browser makes in a moment. */
const HOECHSTENS = 1500;
const VERGLEICHE = 2_000_000;
/** Characters that all rules together may add: a small mail could otherwise grow to hundreds of megabytes. */
const HOECHSTENS_TEXT = 2_000_000;

const anzahl = (wahl: string, was: RegExp) => wahl.match(was)?.length ?? 0;
/** Ids count more than classes, and those more than elements. */
const rang = (wahl: string) =>
  10_000 * anzahl(wahl, /#/g) + 100 * anzahl(wahl, /[.[:]/g) + anzahl(wahl, /(?<![\w.#:[-])[a-z]/gi);

/** What is written goes out on white paper, however dark the window is. */
const aufWeiss = (media: string) =>
  media.replace(/\(prefers-color-scheme:\s*(\w+)\)/gi, (_, wie: string) =>
    /dark/i.test(wie) ? "(max-width: 0px)" : "(min-width: 0px)",
  );

/** Those that hold here and now, as where the message is read. */
function* geltende(alle: CSSRuleList): Generator<CSSStyleRule> {
  for (const r of alle)
    if (r instanceof CSSStyleRule) yield r;
    else if (r instanceof CSSMediaRule && matchMedia(aufWeiss(r.media.mediaText)).matches)
      yield* geltende(r.cssRules);
}

/** For whom, and what; the strongest last. */
function regeln(dok: Document): { wahl: string; text: string }[] {
  const alle: { wahl: string; text: string }[] = [];
  for (const stil of dok.querySelectorAll("style")) {
    const blatt = new CSSStyleSheet();
    // Office programs wrap their rules in a comment.
    blatt.replaceSync(schlichteGruppen(stil.textContent ?? "").replace(/<!--|-->/g, ""));
    for (const r of geltende(blatt.cssRules)) {
      if (!r.style.cssText) continue;
      const einzelne = r.selectorText.includes("(") ? [r.selectorText] : r.selectorText.split(",");
      alle.push(...einzelne.map((wahl) => ({ wahl, text: `${r.style.cssText} ` })));
    }
  }
  const platz = Math.max(HOECHSTENS, VERGLEICHE / dok.querySelectorAll("*").length);
  return alle.slice(0, platz).sort((a, b) => rang(a.wahl) - rang(b.wahl));
}

function elemente(dok: Document, wahl: string): Iterable<Element> & { length: number } {
  try {
    return dok.querySelectorAll(wahl);
  } catch {
    return []; // a style sheet may declare namespaces, which are unknown here
  }
}

/** What a rule writes before or behind the content of those that it means. */
const ERZEUGT = /::?(before|after)$/;

export function mitInnerenStilen(html: string): string {
  if (!/<style/i.test(html)) return html;
  const dok = liesFremdes(html);
  const stile = {
    selbst: new Map<Element, string>(),
    before: new Map<Element, string>(),
    after: new Map<Element, string>(),
  };
  let platz = HOECHSTENS_TEXT;
  for (const { wahl, text } of regeln(dok)) {
    const wo = ERZEUGT.exec(wahl)?.[1] as "before" | "after" | undefined;
    const gemeinte = elemente(dok, wahl.replace(ERZEUGT, "").replace(/^\s*$|[\s>+~]$/, "$&*"));
    // What hides something, or colours it, says little. A long rule for all cells leaves room for it.
    const laenge = gemeinte.length * text.length;
    const passt = laenge < 0.9 * platz;
    platz -= passt ? laenge : gemeinte.length;
    if (platz < 0) break;
    if (!passt) continue;
    const ihre = stile[wo ?? "selbst"];
    for (const e of gemeinte) ihre.set(e, (ihre.get(e) ?? "") + text);
  }
  for (const [e, text] of stile.selbst) e.setAttribute("style", text + (e.getAttribute("style") ?? ""));
  if (stile.before.size || stile.after.size) schreibeErzeugtes(dok, stile, platz);
  return dok.body.outerHTML;
}
