/** A piece of a text that was worked over: kept, taken out or put in. */
export interface Stueck {
  art: "gleich" | "weg" | "neu";
  text: string;
}

/** Beyond this many comparisons only beginning and end are looked at. */
const HOECHSTENS = 16_000_000;

/** What a new version changes, by words. */
export function unterschied(alt: string, neu: string): Stueck[] {
  const stuecke = vergleiche(worte(alt), worte(neu));
  // A word goes with the blank behind it: the one before it belongs to what stands there.
  for (const [i, weg] of stuecke.entries()) {
    const [davor, danach] = [stuecke[i - 1], stuecke[i + 1]];
    if (weg.art !== "weg" || davor?.art !== "gleich" || danach?.art !== "gleich") continue;
    if (weg.text[0] !== " " || danach.text[0] !== " ") continue;
    davor.text += " ";
    weg.text = `${weg.text.slice(1)} `;
    danach.text = danach.text.slice(1);
  }
  return stuecke;
}

/** The same for texts that come in pieces. */
export function vergleiche(a: readonly string[], b: readonly string[]): Stueck[] {
  let vorn = 0;
  while (vorn < a.length && vorn < b.length && a[vorn] === b[vorn]) vorn++;
  let hinten = 0;
  while (hinten < Math.min(a.length, b.length) - vorn && a.at(-1 - hinten) === b.at(-1 - hinten)) hinten++;

  const stuecke: Stueck[] = [];
  const dazu = (art: Stueck["art"], text: string) => {
    const letztes = stuecke.at(-1);
    if (letztes?.art === art) letztes.text += text;
    else if (text) stuecke.push({ art, text });
  };
  dazu("gleich", a.slice(0, vorn).join(""));
  for (const [art, text] of mitte(a.slice(vorn, a.length - hinten), b.slice(vorn, b.length - hinten)))
    dazu(art, text);
  dazu("gleich", a.slice(a.length - hinten).join(""));
  return stuecke;
}

const worte = (text: string): string[] => text.match(/\n|[^\S\n]+|[\p{L}\p{N}]+|[^\s\p{L}\p{N}]/gu) ?? [];

/** Space may go where a word can stay. */
const gewicht = (wort: string): number => (/\s/.test(wort) ? 1 : 3);

/** The longest common sequence of words decides. What is taken out comes before what takes its place. */
function* mitte(a: string[], b: string[]): Generator<[Stueck["art"], string]> {
  const breite = b.length + 1;
  if (a.length * b.length > HOECHSTENS) {
    yield ["weg", a.join("")];
    yield ["neu", b.join("")];
    return;
  }
  const gemeinsam = new Uint16Array((a.length + 1) * breite);
  for (let i = a.length - 1; i >= 0; i--)
    for (let j = b.length - 1; j >= 0; j--)
      gemeinsam[i * breite + j] =
        a[i] === b[j]
          ? gemeinsam[(i + 1) * breite + j + 1]! + gewicht(a[i]!)
          : Math.max(gemeinsam[(i + 1) * breite + j]!, gemeinsam[i * breite + j + 1]!);
  let i = 0;
  let j = 0;
  while (i < a.length || j < b.length) {
    if (i < a.length && j < b.length && a[i] === b[j]) {
      yield ["gleich", a[i++]!];
      j++;
    } else if (
      i < a.length &&
      (j === b.length || gemeinsam[(i + 1) * breite + j]! >= gemeinsam[i * breite + j + 1]!)
    )
      yield ["weg", a[i++]!];
    else yield ["neu", b[j++]!];
  }
}
