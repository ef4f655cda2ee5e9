// What buttons and keys do to the looks of a text. It is done where the cursor is, or not at all.

import type { ChainedCommands, Editor } from "@tiptap/react";
import { useCallback, useSyncExternalStore } from "react";
import { inselHier } from "./insel";
import { querwahl } from "./querwahl";

/** In one's own words the editor does it. `wert`: a colour or a size, "" for that of the letter. */
const IM_TEXT = {
  bold: (text) => text.toggleBold(),
  italic: (text) => text.toggleItalic(),
  underline: (text) => text.toggleUnderline(),
  strike: (text) => text.toggleStrike(),
  color: (text, wert) => (wert ? text.setColor(wert) : text.unsetColor()),
  fontSize: (text, wert) => (wert ? text.setFontSize(wert) : text.unsetFontSize()),
  bulletList: (text) => text.toggleBulletList(),
  orderedList: (text) => text.toggleOrderedList(),
  blockquote: (text) => text.toggleBlockquote(),
  schlicht: (text) => text.clearNodes().unsetAllMarks(),
} satisfies Record<string, (text: ChainedCommands, wert: string) => ChainedCommands>;

export type Gestaltung = keyof typeof IM_TEXT;

/** In quotations, signatures and tables the browser does, by commands of its own. It has none for the others. */
const IN_INSELN: Partial<Record<Gestaltung, string>> = {
  bold: "bold",
  italic: "italic",
  underline: "underline",
  strike: "strikeThrough",
  color: "foreColor",
  schlicht: "removeFormat",
};

/** Where the cursor is. A selection that reaches from one's own words into a quotation is "quer". */
export type Cursorort = "text" | "insel" | "quer";

const cursorort = (editor: Editor): Cursorort =>
  querwahl(editor.view) ? "quer" : inselHier(editor) ? "insel" : "text";

export const gehtHier = (ort: Cursorort, was: Gestaltung): boolean =>
  ort === "text" || (ort === "insel" && was in IN_INSELN);

export function useCursorort(editor: Editor): Cursorort {
  const horche = useCallback((hoerer: () => void) => {
    addEventListener("selectionchange", hoerer, true);
    return () => removeEventListener("selectionchange", hoerer, true);
  }, []);
  return useSyncExternalStore(horche, () => cursorort(editor));
}

export function gestalte(editor: Editor, was: Gestaltung, wert = ""): void {
  const ort = cursorort(editor);
  if (!gehtHier(ort, was)) return;
  if (ort === "text") return void IM_TEXT[was](editor.chain().focus(), wert).run();
  inselHier(editor)!.focus();
  // Else the words around it would get sizes that only resemble theirs.
  document.execCommand("styleWithCSS", false, "true");
  document.execCommand(IN_INSELN[was]!, false, wert || "#000000");
}
