// Tab in a text: it indents in lists, goes from cell to cell in tables, and elsewhere leaves a gap.

import { Selection } from "@tiptap/pm/state";
import { Extension, type Editor } from "@tiptap/react";
import { istTab } from "../../grund/tasten";

/** Three em wide, in every program that shows the text. Tabs themselves would arrive as a single blank. */
export const LUECKE = "\u2003\u2003\u2003";

/** Where the paragraphs of the selection begin. */
function absatzanfaenge({ state }: Editor): number[] {
  const { from, to } = state.selection;
  const anfaenge: number[] = [];
  state.doc.nodesBetween(from, to, (node, stelle) => {
    if (node.isTextblock) anfaenge.push(stelle + 1);
  });
  return anfaenge;
}

function rueckeEin(editor: Editor): boolean {
  const anfaenge = absatzanfaenge(editor);
  if (anfaenge.length < 2) return editor.commands.insertContent({ type: "text", text: LUECKE });
  const { tr } = editor.state;
  for (const stelle of anfaenge.toReversed()) tr.insertText(LUECKE, stelle);
  editor.view.dispatch(tr);
  return true;
}

const hatLuecke = ({ state: { doc } }: Editor, stelle: number) =>
  stelle >= 0 &&
  stelle + LUECKE.length <= doc.content.size &&
  doc.textBetween(stelle, stelle + LUECKE.length, "\n") === LUECKE;

/** False when there is none. */
function nimmLuecken(editor: Editor, stellen: readonly number[]): boolean {
  const { tr } = editor.state;
  for (const stelle of stellen.toReversed())
    if (hatLuecke(editor, stelle)) tr.delete(stelle, stelle + LUECKE.length);
  if (tr.docChanged) editor.view.dispatch(tr);
  return tr.docChanged;
}

const vorDemCursor = ({ state: { selection } }: Editor) =>
  selection.empty ? [selection.from - LUECKE.length] : [];

export const Einzug = Extension.create({
  name: "einzug",
  // Lists would let go of what they can't indent, and the keyboard would land in the next quotation.
  priority: 1000,
  addKeyboardShortcuts: () => ({
    Tab: ({ editor }) => {
      if (editor.isActive("listItem")) editor.commands.sinkListItem("listItem");
      else rueckeEin(editor);
      return true;
    },
    // Only from its beginning one comes to the fields before the text: in the middle of it a key too many would let
    // the next words replace the subject.
    "Shift-Tab": ({ editor }) => {
      if (editor.isActive("listItem")) editor.commands.liftListItem("listItem");
      else if (!nimmLuecken(editor, vorDemCursor(editor)) && !nimmLuecken(editor, absatzanfaenge(editor)))
        return editor.state.selection.to > Selection.atStart(editor.state.doc).to;
      return true;
    },
    Backspace: ({ editor }) => nimmLuecken(editor, vorDemCursor(editor)),
  }),
});

/** The cell of a table in which something stands. */
export const zelleUm = (ort: globalThis.Node | null): Element | null =>
  (ort instanceof Element ? ort : ort?.parentElement)?.closest("td, th") ?? null;

/**
 * Up and Down in a table lead to the cell there, once no line of this one is left, or out of it. The browser would go
 * through the cells of the row, as if these were lines.
 */
export function pfeilImInhalt(e: KeyboardEvent): void {
  const ab = e.key === "ArrowDown";
  const wahl = getSelection()!;
  const zelle = zelleUm(wahl.focusNode);
  if ((!ab && e.key !== "ArrowUp") || !zelle || e.shiftKey || e.ctrlKey || e.altKey || e.metaKey) return;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = wahl;
  wahl.modify("move", ab ? "forward" : "backward", "line");
  const bleibt = zelleUm(wahl.focusNode) === zelle;
  wahl.setBaseAndExtent(anchorNode!, anchorOffset, focusNode!, focusOffset);
  if (bleibt) return;
  const hier = zelle.getBoundingClientRect();
  const zellen = [...zelle.closest("table")!.querySelectorAll("td, th")];
  const spalte = zellen.filter((z) => {
    const dort = z.getBoundingClientRect();
    const gleiche = dort.left < hier.left + 1 && dort.right > hier.left + 1;
    return gleiche && (ab ? dort.top > hier.bottom - 1 : dort.bottom < hier.top + 1);
  });
  const ziel = ab ? spalte[0] : spalte.at(-1);
  // From the outermost cell the browser finds the way out.
  if (ziel) e.preventDefault();
  wahl.selectAllChildren(ziel ?? zellen.at(ab ? -1 : 0)!);
  if (ab !== Boolean(ziel)) return wahl.collapseToEnd();
  wahl.collapseToStart();
  wahl.modify("move", "forward", "lineboundary");
}

/** Another row like the one around the last cell, as tables grow elsewhere. */
function neueReihe(zelle: Element): Element | null {
  const reihe = zelle.closest("tr")!;
  const neue = reihe.cloneNode(true) as HTMLTableRowElement;
  for (const z of neue.cells) {
    z.removeAttribute("rowspan");
    z.replaceChildren(document.createElement("br"));
  }
  reihe.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
  reihe.after(neue);
  reihe.dispatchEvent(new Event("input", { bubbles: true }));
  return neue.cells[0] ?? null;
}

/** The same in quotations, signatures and tables, where the browser edits. */
export function tabImInhalt(e: KeyboardEvent): void {
  if (!istTab(e) || e.ctrlKey || e.altKey || e.metaKey) return;
  const wahl = getSelection();
  if (!wahl?.rangeCount) return;
  const zelle = zelleUm(wahl.focusNode);
  const tabelle = zelle?.closest("table");
  if (tabelle) {
    const zellen = [...tabelle.querySelectorAll("td, th")].filter((z) => z.closest("table") === tabelle);
    const waechst = !e.shiftKey && tabelle.closest(".qd-insel-tabelle") !== null;
    const naechste =
      zellen[zellen.indexOf(zelle!) + (e.shiftKey ? -1 : 1)] ?? (waechst ? neueReihe(zelle!) : null);
    if (naechste) wahl.selectAllChildren(naechste);
  } else if (!e.shiftKey) document.execCommand("insertText", false, LUECKE);
  else {
    const davor = wahl.getRangeAt(0).cloneRange();
    davor.setStart(e.currentTarget as Node, 0);
    const text = davor.toString();
    if (!text) return;
    if (text.endsWith(LUECKE)) for (const _ of LUECKE) document.execCommand("delete");
  }
  e.preventDefault();
}
