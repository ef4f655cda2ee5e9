import type { Editor } from "@tiptap/react";
import { fertig, GRUND } from "./fertig";
import { uebernimmInseln } from "./insel";

/** The text as it is while it is written, with everything the editor needs to go on. */
export function zwischenstand(editor: Editor): string {
  uebernimmInseln();
  return editor.getHTML();
}

/** The body of a message. */
export function mailtext(editor: Editor): string {
  const dok = fertig(zwischenstand(editor));
  const huelle = dok.createElement("div");
  huelle.setAttribute("style", GRUND);
  huelle.append(...dok.body.childNodes);
  // Some servers break lines of more than a thousand characters, wherever that is. Here it is no blank between columns.
  return huelle.outerHTML.replace(/<\/(p|div|li|tr|td|blockquote|h\d)>/g, "</$1\n>");
}

/** A piece of text that will stand in messages. */
export function baustein(editor: Editor): string {
  return fertig(zwischenstand(editor)).body.innerHTML;
}
