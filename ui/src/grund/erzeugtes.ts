// Text that only the rules of a style sheet write, such as units and the numbers of clauses. A quotation has no rules,
// so there it stands as any other text.

/** `ebene`: where it was begun. `aussen`: the one of the same name around that. */
interface Zaehler {
  stand: number;
  ebene: Ebene;
  aussen?: Zaehler | undefined;
}
/** The counters of elements side by side. Those around them are its prototype's. */
type Ebene = Record<string, Zaehler>;

/** "a 1 b": names, each with a number or without. */
const zaehlerIn = (wert: string, sonst: number) =>
  Array.from(
    wert.matchAll(/(\S*[^\s\d-]\S*)(?:\s+(-?\d+))?/g),
    ([, name, zahl]) => [name!, zahl ? Number(zahl) : sonst] as const,
  );

function zaehle({ counterReset, counterIncrement }: CSSStyleDeclaration, ebene: Ebene): void {
  for (const [name, stand] of zaehlerIn(counterReset, 0)) {
    const da = ebene[name];
    ebene[name] = { stand, ebene, aussen: da?.ebene === ebene ? da.aussen : da };
  }
  for (const [name, mehr] of zaehlerIn(counterIncrement, 1))
    (ebene[name] ??= { stand: 0, ebene }).stand += mehr;
}

const ROEMISCH = Object.entries({
  ...{ m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 },
});

function geschrieben(zahl: number, art = ""): string {
  const istRoemisch = art.endsWith("roman");
  if (zahl < 1 || zahl > 3999 || !(istRoemisch || /(?:alpha|latin)$/.test(art))) return String(zahl);
  let text = "";
  let rest = zahl;
  if (istRoemisch) for (const [ziffer, wert] of ROEMISCH) for (; rest >= wert; rest -= wert) text += ziffer;
  else
    for (; rest > 0; rest = Math.floor((rest - 1) / 26))
      text = "abcdefghijklmnopqrstuvwxyz"[(rest - 1) % 26] + text;
  return art.startsWith("upper") ? text.toUpperCase() : text;
}

const WORTE = String.raw`"((?:[^"\\]|\\.)*)"`;
const BILD = new RegExp(String.raw`url\((?:${WORTE}|[^)]*)\)`, "gs");
const STUECK = new RegExp(
  String.raw`${WORTE}|attr\(([\w-]+)\)|counters?\(([^\s,()]+)(?:, ?${WORTE})?(?:, ?([\w-]+))?\)`,
  "gs",
);
const ohneUmschrift = (text: string) =>
  text.replace(/\\(?:([\da-f]{1,6}) ?|(.))/gis, (_, code: string | undefined, zeichen: string) =>
    code ? String.fromCodePoint(Math.min(parseInt(code, 16), 0x10ffff)) : zeichen,
  );

/** What a value of `content` says. Pictures say nothing. */
function gesagtes(wert: string, e: Element, ebene: Ebene): string {
  let text = "";
  for (const [, worte, attribut, name, dazwischen, art] of wert.replace(BILD, "").matchAll(STUECK))
    if (worte !== undefined) text += ohneUmschrift(worte);
    else if (attribut) text += e.getAttribute(attribut) ?? "";
    else {
      const zahlen: string[] = [];
      for (let z = ebene[name!]; z; z = dazwischen === undefined ? undefined : z.aussen)
        zahlen.unshift(geschrieben(z.stand, art));
      text += zahlen.join(ohneUmschrift(dazwischen ?? "")) || "0";
    }
  return text;
}

/** The styles of what stands before the content of elements, and behind it. */
export interface Erzeugtes {
  before: ReadonlyMap<Element, string>;
  after: ReadonlyMap<Element, string>;
}

/** Writes it into the elements, which have their styles already; all together not more than so many letters. */
export function schreibeErzeugtes(dok: Document, { before, after }: Erzeugtes, hoechstens: number): void {
  let platz = hoechstens;
  const schreibe = (e: Element, stil: string | undefined, ebene: Ebene, wohin: "prepend" | "append") => {
    if (!stil?.includes("content:")) return;
    const neu = dok.createElement("span");
    neu.setAttribute("style", stil);
    if (neu.style.display === "none") return;
    zaehle(neu.style, ebene);
    const text = gesagtes(neu.style.content, e, ebene);
    platz -= text.length + stil.length;
    if (!text || platz < 0) return;
    neu.textContent = text;
    e[wohin](neu);
  };
  const besuche = (e: HTMLElement, ebene: Ebene) => {
    if (e.style?.display === "none") return;
    if (e.hasAttribute("style")) zaehle(e.style, ebene);
    const darin = Object.create(ebene) as Ebene;
    const kinder = [...e.children];
    schreibe(e, before.get(e), darin, "prepend");
    for (const kind of kinder) besuche(kind as HTMLElement, darin);
    schreibe(e, after.get(e), darin, "append");
  };
  besuche(dok.body, Object.create(null) as Ebene);
}
