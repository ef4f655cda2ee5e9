/** A word with so many characters is none. To lay out one with millions takes the browser minutes. */
const ENDLOS = 10_000;
const TEIL = 1000;

/** The text in parts between which it may wrap: one, unless it has a word that never ends. */
export function umbruchteile(text: string): string[] {
  const teile: string[] = [];
  let ab = 0;
  if (text.length >= ENDLOS)
    for (const { 0: wort, index } of text.matchAll(/\S+/gu))
      if (wort.length >= ENDLOS)
        for (const { 0: stueck, index: davor } of wort.matchAll(new RegExp(`.{1,${TEIL}}`, "gsu"))) {
          const ende = index + davor + stueck.length;
          if (ende === index + wort.length) break;
          teile.push(text.slice(ab, ende));
          ab = ende;
        }
  return [...teile, text.slice(ab)];
}
