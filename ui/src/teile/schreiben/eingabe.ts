// What becomes of typed signs, and what one Ctrl+Z takes back.

import { closeHistory } from "@tiptap/pm/history";
import { Plugin } from "@tiptap/pm/state";
import { Extension, Mark, wrappingInputRule } from "@tiptap/react";

/** The only signs that turn into something else: "28. Dezember" is a date, and "2 * 3 * 4" is a sum. */
export const Listenbeginn = Extension.create({
  name: "listenbeginn",
  addInputRules() {
    const { bulletList, orderedList } = this.editor.schema.nodes;
    return [
      wrappingInputRule({ find: /^[-*]\s$/, type: bulletList! }),
      wrappingInputRule({ find: /^1\.\s$/, type: orderedList! }),
    ];
  },
});

/**
 * What replaces a selection is a step of its own. Typed without a pause it would be one with the words that it
 * replaces, and these would never come back.
 */
export const Schrittgrenze = Extension.create({
  name: "schrittgrenze",
  addProseMirrorPlugins: () => [
    new Plugin({
      filterTransaction: (tr, { selection }) => {
        if (tr.docChanged && !selection.empty) closeHistory(tr);
        return true;
      },
    }),
  ],
});

const gestellt = (name: string, element: string, ausrichtung: string) =>
  Mark.create({
    name,
    parseHTML: () => [{ tag: element }, { style: `vertical-align=${ausrichtung}` }],
    renderHTML: () => [element, 0],
  });

/** Pasted figures need them: without, 10⁶ is 106. */
export const Hochgestellt = gestellt("hochgestellt", "sup", "super");
export const Tiefgestellt = gestellt("tiefgestellt", "sub", "sub");
