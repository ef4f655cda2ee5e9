import { bereinigen } from "../../grund/reinigen";

// Programs that read mail have a font of their own; without this the text arrives in Times.
export const GRUND = "font-family: Calibri, Arial, sans-serif; font-size: 11pt";
// They have margins of their own, too; without these there is a blank line after every paragraph.
const ABSATZ = "margin: 0";
// A photograph would be wider than the letter, and its lines as wide as that. With a given height it would be squeezed.
const BILD = "max-width: 100%";
export const EIGENES_ZITAT = "margin: 0 0 0 4px; padding-left: 10px; border-left: 2px solid #b9bcc6";
/** What somebody else has written stays in its place, however it is made, and covers no word of the user's. */
const IM_RAHMEN = "overflow: auto";

const ZEILE = "p, h1, h2, h3";

/** The editor shows each blank. Elsewhere one remains of several, and none where a line begins or ends. */
function halteLeerzeichen(zeile: Element): void {
  const suche = document.createTreeWalker(zeile, NodeFilter.SHOW_ALL);
  let davor = " ";
  for (let kind = suche.nextNode(); kind; kind = suche.nextNode()) {
    if (!(kind instanceof Text)) {
      if (kind.nodeName === "BR") davor = " ";
      else if (kind.nodeName === "IMG") davor = "";
      continue;
    }
    let text = "";
    for (const zeichen of kind.data) {
      davor = zeichen === " " && davor === " " ? "\u00a0" : zeichen;
      text += davor;
    }
    if (text !== kind.data) kind.data = text;
  }
  const letzter = suche.currentNode;
  if (letzter instanceof Text) letzter.data = letzter.data.replace(/ $/, "\u00a0");
}

/** The text as other programs show it as it was written. */
export function fertig(html: string): Document {
  const dok = new DOMParser().parseFromString(bereinigen(html), "text/html");
  const eigene = (wahl: string) =>
    [...dok.querySelectorAll(wahl)].filter((e) => !e.parentElement?.closest("[data-qd-zitat], td, th"));
  const gestalte = (e: Element, wie: string) =>
    e.setAttribute("style", [wie, e.getAttribute("style")].filter(Boolean).join("; "));
  for (const bild of eigene("img:not([height])"))
    if (!(bild as HTMLElement).style.height) gestalte(bild, BILD);
  // Tables take over no font from the text around them, as mail is read.
  for (const tabelle of eigene("table:not([style*=font-size])")) gestalte(tabelle, GRUND);
  for (const p of eigene("p")) {
    gestalte(p, ABSATZ);
    if (!p.hasChildNodes()) p.append(dok.createElement("br"));
  }
  for (const zeile of eigene(ZEILE)) halteLeerzeichen(zeile);
  // The editor keeps an empty line at the end, to write behind a table or quotation.
  const letzte = dok.body.lastElementChild;
  if (letzte?.localName === "p" && !letzte.textContent && !letzte.querySelector("img")) letzte.remove();
  for (const zitat of eigene("blockquote"))
    zitat.setAttribute(
      "style",
      zitat.hasAttribute("data-qd-zitat") ? `${EIGENES_ZITAT}; ${IM_RAHMEN}` : EIGENES_ZITAT,
    );
  return dok;
}
