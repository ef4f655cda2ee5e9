// Moves the rules of a document's style elements to the elements they mean. Quoted mail and
// pasted text lose their style elements, and with them, without this, much of their form.

import { schlichteGruppen, VERSCHACHTELT } from "./aufwand";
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
  10_000 * anzahl(wahl, /#/g) + 100 * anzahl(wahl, /[.[]|:(?!is)/g) + anzahl(wahl, /(?<![\w.#:[-])[a-z]/gi);

/** What is written goes out on white paper, however dark the window is. */
const aufWeiss = (media: string) =>
  media.replace(/\(prefers-color-scheme:\s*(\w+)\)/gi, (_, wie: string) =>
    /dark/i.test(wie) ? "(max-width: 0px)" : "(min-width: 0px)",
  );

/** For whom, and what. */
interface Regel {
  wahl: string;
  text: string;
}
/** Rules in others may name those as often as they like. */
const LAENGSTE_WAHL = 20_000;

/** WebKit takes "font" apart into eighteen pieces, and each cell of a table would have them all. */
function wortlaut(stil: CSSStyleDeclaration): string {
  if (!stil.font) return stil.cssText;
  const vorrang = stil.getPropertyPriority("font-size") && " !important";
  return stil.cssText.replace(
    /font-style:.*font-variation-settings: [^;]*;/,
    () => `font: ${stil.font}${vorrang};`,
  );
}

/** Those that hold here and now, as where the message is read. `um`: for whom the rule is that they stand in. */
function* geltende(alle: Iterable<CSSRule>, um = ""): Generator<Regel> {
  for (const r of alle)
    if (r instanceof CSSMediaRule) {
      if (matchMedia(aufWeiss(r.media.mediaText)).matches) yield* geltende(r.cssRules, um);
    } else if (r instanceof CSSStyleRule) {
      if (r.selectorText.length * um.length > LAENGSTE_WAHL) continue;
      const aussen = um.includes(",") ? `:is(${um})` : um;
      const wahl = um ? r.selectorText.replaceAll("&", () => aussen) : r.selectorText;
      if (VERSCHACHTELT.test(wahl)) continue;
      yield { wahl, text: wortlaut(r.style) };
      yield* geltende(r.cssRules ?? [], wahl);
    } else if (um && "style" in r) yield { wahl: um, text: wortlaut(r.style as CSSStyleDeclaration) };
}

const istBewegung = (r: CSSRule): r is CSSKeyframesRule => "findRule" in r;

/** The strongest last. `schluss`: how things look at the end of each movement, which is added. */
function regeln(dok: Document, schluss: Map<string, string>): Regel[] {
  const alle: Regel[] = [];
  for (const stil of dok.querySelectorAll("style")) {
    const blatt = new CSSStyleSheet();
    // Office programs wrap their rules in a comment.
    blatt.replaceSync(schlichteGruppen(stil.textContent ?? "").replace(/<!--|-->/g, ""));
    for (const r of [...blatt.cssRules].filter(istBewegung))
      schluss.set(r.name, r.findRule("100%")?.style.cssText ?? "");
    for (const { wahl: ihre, text } of geltende(blatt.cssRules)) {
      if (!text) continue;
      const einzelne = ihre.includes("(") ? [ihre] : ihre.split(",");
      alle.push(...einzelne.map((wahl) => ({ wahl, text: `${text} ` })));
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
  const schluss = new Map<string, string>();
  for (const { wahl, text } of regeln(dok, schluss)) {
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
  // Nothing moves in a letter. What faded in is there.
  for (const e of schluss.size ? dok.querySelectorAll('[style*="animation"]') : []) {
    const stil = e.getAttribute("style")!;
    const bewegung = stil.match(/animation[^;]*/g)!.join(" ");
    if (!/forwards|both/.test(bewegung)) continue;
    const ruhe = bewegung.split(/[\s,:]+/).map((wort) => schluss.get(wort) ?? "");
    const text = `${stil};${ruhe.join("")}`;
    platz -= text.length;
    if (platz > 0) e.setAttribute("style", text);
  }
  if (stile.before.size || stile.after.size) schreibeErzeugtes(dok, stile, platz);
  return dok.body.outerHTML;
}
