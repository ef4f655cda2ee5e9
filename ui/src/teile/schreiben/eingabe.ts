// What becomes of typed signs, and what one Ctrl+Z takes back.

import { closeHistory } from "@tiptap/pm/history";
import type { NodeType } from "@tiptap/pm/model";
import { Plugin, PluginKey, TextSelection, type EditorState, type Transaction } from "@tiptap/pm/state";
import { Extension, InputRule, Mark, wrappingInputRule } from "@tiptap/react";
import { fristAus } from "../../grund/frist";
import { wortfolge } from "../../grund/schritte";
import { tagesform } from "../../grund/zeit";
import { trenneZeilen } from "./zeilen";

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

/** Makes the line a list of its own. Before words that stand there already, a number is that of something. */
function ersterPunkt(find: RegExp, type: NodeType): InputRule {
  const beginnt = wrappingInputRule({ find, type });
  return new InputRule({
    find,
    handler(wo) {
      trenneZeilen(wo.state.tr);
      const { parent, parentOffset } = wo.state.tr.doc.resolve(wo.range.to);
      const vorWorten = parentOffset < parent.content.size;
      return vorWorten && type.name === "orderedList" ? null : beginnt.handler(wo);
    },
  });
}

const monat = tagesform({ month: "long" });

/** "Januar", "Jan.": but Jan is somebody. */
function istMonat(wort: string): boolean {
  const tag = fristAus(`1. ${wort}`);
  return tag !== null && (wort.endsWith(".") || monat.format(tag) === wort);
}

/** "1. Januar passt." is a sentence. Only its second word tells that it isn't a list. */
const dochEinDatum = new InputRule({
  find: /^(\p{L}+\.?)[\s,:;!?]$/u,
  handler({ state, range, match }) {
    const ort = state.doc.resolve(range.to);
    const liste = ort.depth > 2 ? ort.node(-2) : null;
    const einzige =
      liste?.type.name === "orderedList" && liste.childCount === 1 && ort.node(-1).childCount === 1;
    if (
      !einzige ||
      liste.attrs.start !== 1 ||
      ort.parentOffset < ort.parent.content.size ||
      !istMonat(match[1]!)
    )
      return null;
    const { schema, tr } = state;
    const zeile = ort.parent.content.addToStart(schema.text("1. "));
    const absaetze = [schema.nodes.paragraph!.create(null, zeile)];
    if (match[0].endsWith("\n")) absaetze.push(schema.nodes.paragraph!.create()); // Enter has added none yet
    tr.replaceWith(ort.before(-2), ort.after(-2), absaetze);
    tr.setSelection(TextSelection.create(tr.doc, tr.mapping.map(ort.after(-2)) - 1));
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
      ersterPunkt(/^[-*]\s$/, bulletList!),
      ersterPunkt(/^1\.\s$/, orderedList!),
      dochEinDatum,
    ];
  },
});

/** Pasted, dropped or cut, and not typed. */
const istEingriff = (tr: Transaction) => tr.getMeta("uiEvent") !== undefined;
const nachEingriff = new PluginKey<boolean>("nachEingriff");

/** What was typed at the cursor, with the end of a paragraph. */
const getippt = ({ selection: { from } }: EditorState, { doc, selection: { to } }: Transaction) =>
  from < to ? doc.textBetween(from, to, "\n") : "";

/**
 * What replaces a selection, and what is pasted, is a step of its own. Without a pause it would be one with the words
 * that were typed before or after it, and these would go and come with it. Of long typing some words are one.
 */
export const Schrittgrenze = Extension.create({
  name: "schrittgrenze",
  addProseMirrorPlugins: () => {
    const genugWorte = wortfolge();
    return [
      new Plugin({
        key: nachEingriff,
        state: {
          init: () => false,
          apply: (tr, war) => (tr.docChanged && !tr.getMeta("appendedTransaction") ? istEingriff(tr) : war),
        },
        filterTransaction: (tr, state) => {
          if (!tr.docChanged || tr.getMeta("appendedTransaction")) return true;
          const genug = genugWorte(getippt(state, tr));
          if (genug || !state.selection.empty || istEingriff(tr) || nachEingriff.getState(state))
            closeHistory(tr);
          return true;
        },
      }),
    ];
  },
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
