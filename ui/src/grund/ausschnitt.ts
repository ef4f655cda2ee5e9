// A text that would hold the window for seconds while it is laid out is shown in parts.

/** Elements in one part; letters count as well. A browser needs well under a second for so many. */
const JE_TEIL = 8000;
const ZEICHEN = 200;

/** Where a text that is longer than half a part can be broken; otherwise its end. */
function umbruch(text: string): number {
  const spaetestens = (JE_TEIL * ZEICHEN) / 2;
  if (text.length <= spaetestens) return text.length;
  return text.lastIndexOf(" ", spaetestens) + 1 || spaetestens;
}

/** Paragraphs in parts. */
export function absatzteile(absaetze: readonly string[]): string[][] {
  const teile: string[][] = [[]];
  let gewicht = 0;
  for (let rest of absaetze)
    do {
      const ende = umbruch(rest);
      const eigenes = 1 + ende / ZEICHEN;
      gewicht += eigenes;
      if (gewicht > JE_TEIL) {
        teile.push([]);
        gewicht = eigenes;
      }
      teile.at(-1)!.push(rest.slice(0, ende));
      rest = rest.slice(ende);
    } while (rest);
  return teile;
}

/** The nodes before which a new part begins. Long texts are split for that. */
function schnitte(wurzel: Node): Node[] {
  const alle = document.createTreeWalker(wurzel, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  const gefunden: Node[] = [];
  let gewicht = 0;
  while (alle.nextNode()) {
    const n = alle.currentNode;
    let eigenes = 1;
    if (n instanceof Text) {
      const ende = umbruch(n.data);
      if (ende < n.length) n.splitText(ende); // the rest comes next
      eigenes = ende / ZEICHEN;
    }
    gewicht += eigenes;
    if (gewicht <= JE_TEIL) continue;
    gefunden.push(n);
    gewicht = eigenes;
  }
  return gefunden;
}

/** One part of an element, inside all that surrounds it there, and how many parts there are. */
export function ausschnitt(ganzes: Element, teil: number): { element: Element; teile: number } {
  const anfaenge = schnitte(ganzes);
  const teile = anfaenge.length + 1;
  if (teile === 1) return { element: ganzes, teile };
  const bereich = document.createRange();
  const [von, bis] = [anfaenge[Math.min(teil, teile - 1) - 1], anfaenge[teil]];
  bereich.selectNodeContents(ganzes);
  if (von) bereich.setStartBefore(von);
  if (bis) bereich.setEndBefore(bis);
  let inhalt: Node = bereich.cloneContents();
  for (let um = bereich.commonAncestorContainer; ; um = um.parentNode!) {
    const huelle = um.cloneNode(false) as Element;
    huelle.append(inhalt);
    if (um === ganzes) return { element: huelle, teile };
    inhalt = huelle;
  }
}
