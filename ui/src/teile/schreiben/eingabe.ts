// What becomes of typed signs, and what one Ctrl+Z takes back.

import { closeHistory } from "@tiptap/pm/history";
import { Plugin } from "@tiptap/pm/state";
import { Extension, InputRule, Mark, wrappingInputRule } from "@tiptap/react";

/** Whoever writes lists by hand begins each entry with its sign. From the second on it stands there already. */
const schonDa = (find: RegExp, art: string) =>
  new InputRule({
    find,
    handler({ state, range }) {
      const ort = state.doc.resolve(range.from);
      const imEintrag = ort.depth > 2 && ort.node(-1).type.name === "listItem" && ort.index(-1) === 0;
      if (!imEintrag || ort.node(-2).type.name !== art || ort.index(-2) === 0) return null;
      state.tr.delete(range.from, range.to);
    },
  });

/** The only signs that turn into something else: "28. Dezember" is a date, and "2 * 3 * 4" is a sum. */
export const Listenbeginn = Extension.create({
  name: "listenbeginn",
  addInputRules() {
    const { bulletList, orderedList } = this.editor.schema.nodes;
    return [
      schonDa(/^[-*]\s$/, "bulletList"),
      schonDa(/^\d+\.\s$/, "orderedList"),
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
