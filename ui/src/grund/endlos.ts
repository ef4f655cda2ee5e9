/** A word with so many characters is none. To lay out one with millions takes the browser minutes. */
const ENDLOS = /\S{10000}/;

/** The text in parts between which it may wrap: one, unless it has a word that never ends. */
export function umbruchteile(text: string): string[] {
  if (text.length < 10_000 || !ENDLOS.test(text)) return [text];
  const teile: string[] = [];
  let teil = "";
  for (const [stueck] of text.matchAll(/\S{1,1000}|\s+/gu)) {
    if (/\S$/.test(teil.slice(-1)) && /^\S/.test(stueck)) {
      teile.push(teil);
      teil = "";
    }
    teil += stueck;
  }
  return [...teile, teil];
}
