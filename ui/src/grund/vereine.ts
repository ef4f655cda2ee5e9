// Two versions of a text that grew from the same one become one that has what either of them added.

import { vergleiche } from "./unterschied";

/** Elements and letters. Whole elements, so that two changes never make a broken one. */
const teile = (html: string): string[] => html.match(/<[^>]*>|&#?\w+;|[^<]|</gsu) ?? [];

interface Aenderung {
  /** What was put in before each piece of the old text, and behind the last one. */
  dazu: Map<number, string>;
  weg: Set<number>;
}

/**
 * A new paragraph behind another one can also be read as an end and a beginning inside of that one. Then it would cut
 * off what somebody else is just writing there.
 */
function hinterDasElement(
  alt: readonly string[],
  weg: ReadonlySet<number>,
  stelle: number,
  text: string,
): [number, string] {
  const stuecke = teile(text);
  while (stuecke[0]?.startsWith("</") && stuecke[0] === alt[stelle] && !weg.has(stelle)) {
    stuecke.push(stuecke.shift()!);
    stelle++;
  }
  return [stelle, stuecke.join("")];
}

function aenderung(alt: readonly string[], neu: string): Aenderung {
  const dazu = new Map<number, string>();
  const weg = new Set<number>();
  let stelle = 0;
  for (const { art, text } of vergleiche(alt, teile(neu))) {
    if (art === "neu") {
      dazu.set(stelle, (dazu.get(stelle) ?? "") + text);
      continue;
    }
    for (let laenge = 0; laenge < text.length; stelle++) {
      laenge += alt[stelle]!.length;
      if (art === "weg") weg.add(stelle);
    }
  }
  const ganze = new Map<number, string>();
  for (const [i, text] of dazu) {
    const [ort, ganzes] = hinterDasElement(alt, weg, i, text);
    ganze.set(ort, (ganze.get(ort) ?? "") + ganzes);
  }
  return { dazu: ganze, weg };
}

/**
 * `eine` and `andere` grew from `alt`. Where both put something into the same place, `eine` comes first: whoever
 * does this in two places names them in the same order.
 */
export function vereine(alt: string, eine: string, andere: string): string {
  if (eine === alt || eine === andere) return andere;
  if (andere === alt) return eine;
  const stuecke = teile(alt);
  const a = aenderung(stuecke, eine);
  const b = aenderung(stuecke, andere);
  let text = "";
  for (let i = 0; i <= stuecke.length; i++) {
    const hier = a.dazu.get(i) ?? "";
    const dort = b.dazu.get(i) ?? "";
    text += hier === dort ? hier : hier + dort;
    if (i < stuecke.length && !a.weg.has(i) && !b.weg.has(i)) text += stuecke[i];
  }
  return text;
}
