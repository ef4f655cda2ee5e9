// Mail without colours of its own is read in the colours of the program. Its dark text becomes light on a
// dark ground; whatever has a ground of its own was designed, and stays as it is.

const OHNE_GRUND =
  /^(white|#fff(fff)?|rgb\(255, ?255, ?255\)|window|transparent|none|initial|inherit|unset)?$/i;
const GRUND = /(?:^|[;{\s])background(?:-color|-image)?\s*:\s*([^;}]*)/gi;
const FARBE = /((?:^|[;{\s])(?:color|border[a-z-]*)\s*:)([^;}]*)/gi;
const FARBWERT = /#[0-9a-f]{3,8}\b|rgba?\([^()]*\)|\b[a-z]{3,20}\b/gi;

/** The colour of a background: "white none repeat scroll" is only white. */
function grundfarbe(wert: string): string {
  const klar = wert.replace(/!important/i, "").trim();
  return /url\(|gradient|^rgb/i.test(klar) ? klar : (klar.split(/\s/)[0] ?? "");
}

/** True when the mail paints a ground: a table head, a card, a whole page. */
export function istGestaltet(dok: Document): boolean {
  for (const e of dok.querySelectorAll("[bgcolor], [background]")) {
    if (!OHNE_GRUND.test(e.getAttribute("background") ?? e.getAttribute("bgcolor") ?? "")) return true;
  }
  const stile = [
    ...[...dok.querySelectorAll("style")].map((s) => s.textContent ?? ""),
    ...[...dok.querySelectorAll("[style]")].map((e) => e.getAttribute("style") ?? ""),
  ];
  return stile.some((s) => [...s.matchAll(GRUND)].some((g) => !OHNE_GRUND.test(grundfarbe(g[1]!))));
}

let stift: CanvasRenderingContext2D | null | undefined;

/** Red, green and blue from 0 to 1; null for what is no colour, such as "solid". */
function rgb(wert: string): [number, number, number] | null {
  stift ??= document.createElement("canvas").getContext("2d");
  if (!stift || !CSS.supports("color", wert)) return null;
  stift.fillStyle = "#000";
  stift.fillStyle = wert;
  const hex = /^#(..)(..)(..)$/.exec(stift.fillStyle);
  return hex && (hex.slice(1).map((h) => parseInt(h, 16) / 255) as [number, number, number]);
}

/** The same hue, bright enough for a dark ground. Lines stay quieter than text. */
function aufgehellt(wert: string, linie = false): string {
  if (/^(inherit|initial|unset|currentcolor|transparent)$/i.test(wert)) return wert;
  const farbe = rgb(wert);
  if (!farbe) return wert;
  const helle = 0.2126 * farbe[0] + 0.7152 * farbe[1] + 0.0722 * farbe[2];
  const buntheit = Math.max(...farbe) - Math.min(...farbe);
  // Black becomes the colour of the program's text. Strong colours need less light to be read, and stay strong.
  const ziel = linie ? 0.4 : 0.92 - 0.42 * buntheit;
  const weiss = Math.max(0, (ziel - helle) / (1 - helle));
  return `rgb(${farbe.map((f) => Math.round(255 * (f + (1 - f) * weiss))).join(" ")})`;
}

function hell(css: string): string {
  return css
    .replace(GRUND, (angabe) => angabe.replace(/background[^;}]*/i, "background: transparent"))
    .replace(
      FARBE,
      (_, name: string, wert: string) =>
        name + wert.replace(FARBWERT, (w) => aufgehellt(w, name.includes("border"))),
    );
}

/** Makes a mail without colours of its own readable on a dark ground. */
export function helleAuf(dok: Document): void {
  for (const s of dok.querySelectorAll("style")) s.textContent = hell(s.textContent ?? "");
  for (const e of dok.querySelectorAll("[style]"))
    e.setAttribute("style", hell(e.getAttribute("style") ?? ""));
  for (const e of dok.querySelectorAll("[color]"))
    e.setAttribute(
      "style",
      `color: ${aufgehellt(e.getAttribute("color") ?? "")}; ${e.getAttribute("style") ?? ""}`,
    );
  for (const name of ["bgcolor", "text", "link", "vlink", "alink"])
    for (const e of dok.querySelectorAll(`[${name}]`)) e.removeAttribute(name);
}
