// Lists and quotations are made of paragraphs, but whoever writes sees lines. Those of pasted text and of other
// programs' drafts often make up a single paragraph.

import type { Transaction } from "@tiptap/pm/state";
import { commands, Extension, type Command } from "@tiptap/react";

/** Makes paragraphs of the lines in which the selection is. The others stay as they are. */
export function trenneZeilen(tr: Transaction): void {
  const { $from, $to } = tr.selection;
  const enden: number[] = [];
  tr.doc.nodesBetween($from.start(), $to.end(), (node, stelle) => {
    if (node.type.name === "hardBreak") enden.push(stelle);
  });
  const davor = enden.findLast((ende) => ende < $from.pos) ?? 0;
  const danach = enden.find((ende) => ende >= $to.pos) ?? $to.end();
  for (const ende of enden.toReversed())
    if (ende >= davor && ende <= danach) tr.split(ende + 1).delete(ende, ende + 1);
}

const mitZeilen =
  (befehl: Command): Command =>
  ({ chain }) =>
    chain()
      .command(({ tr, dispatch }) => {
        if (dispatch) trenneZeilen(tr);
        return true;
      })
      .command(befehl)
      .run();

/** What makes lists and quotations, by button or key. */
export const Zeilen = Extension.create({
  name: "zeilen",
  addCommands: () => ({
    toggleList: (...wie) => mitZeilen(commands.toggleList(...wie)),
    toggleWrap: (...wie) => mitZeilen(commands.toggleWrap(...wie)),
  }),
});
