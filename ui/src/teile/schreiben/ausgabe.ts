import type { Editor } from "@tiptap/react";
import { bereinigen } from "../../grund/reinigen";
import { uebernimmInseln } from "./insel";

// Programs that read mail have fonts and margins of their own; without these the text
// arrives in Times with a blank line after every paragraph.
const GRUND = "font-family: Calibri, Arial, sans-serif; font-size: 11pt";
const ABSATZ = "margin: 0";
const ZITAT = "margin: 0 0 0 4px; padding-left: 10px; border-left: 2px solid #b9bcc6";

/** The text as it is while it is written, with everything the editor needs to go on. */
export function zwischenstand(editor: Editor): string {
  uebernimmInseln();
  return editor.getHTML();
}

/** The text as other programs show it as it was written. */
function fertig(editor: Editor): Document {
  const dok = new DOMParser().parseFromString(bereinigen(zwischenstand(editor)), "text/html");
  const eigene = (wahl: string) =>
    [...dok.querySelectorAll(wahl)].filter((e) => !e.parentElement?.closest("[data-qd-zitat], td, th"));
  for (const p of eigene("p")) {
    p.setAttribute("style", [ABSATZ, p.getAttribute("style")].filter(Boolean).join("; "));
    if (!p.hasChildNodes()) p.append(dok.createElement("br"));
  }
  // The editor keeps an empty line at the end, to write behind a table or quotation.
  const letzte = dok.body.lastElementChild;
  if (letzte?.localName === "p" && !letzte.textContent && !letzte.querySelector("img")) letzte.remove();
  for (const zitat of eigene("blockquote")) zitat.setAttribute("style", ZITAT);
  return dok;
}

/** The body of a message. */
export function mailtext(editor: Editor): string {
  const dok = fertig(editor);
  const huelle = dok.createElement("div");
  huelle.setAttribute("style", GRUND);
  huelle.append(...dok.body.childNodes);
  // Some servers break lines of more than a thousand characters, wherever that is.
  return huelle.outerHTML.replace(/<\/(p|div|li|tr|td|blockquote|h\d)>/g, "$&\n");
}

/** A piece of text that will stand in messages. */
export function baustein(editor: Editor): string {
  return fertig(editor).body.innerHTML;
}
