/** A word with so many characters is none. To lay out one with millions takes the browser minutes. */
const ENDLOS = 2000;
/** Shorter than a line: to find where an Arabic word may end one takes twenty times as long as to show it. */
const TEIL = 50;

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

/** Lets words wrap that never end. */
export function trenneEndloses(wurzel: Element): void {
  const texte = document.createTreeWalker(wurzel, NodeFilter.SHOW_TEXT);
  const endlose: [Text, string[]][] = [];
  while (texte.nextNode()) {
    const text = texte.currentNode as Text;
    const teile = text.parentNode?.nodeName === "STYLE" ? [] : umbruchteile(text.data);
    if (teile.length > 1) endlose.push([text, teile]);
  }
  for (const [text, teile] of endlose)
    text.replaceWith(...teile.flatMap((teil, i) => (i ? [document.createElement("wbr"), teil] : [teil])));
}
