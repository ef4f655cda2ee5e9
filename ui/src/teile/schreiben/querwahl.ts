// A selection that begins in one's own words and ends in a quotation. The editor selects whole quotations only. So such
// a selection is the browser's, and what is done with it is done here.

import { closeHistory } from "@tiptap/pm/history";
import { Plugin, Selection, TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { Extension } from "@tiptap/react";
import { textAusHtml } from "../../grund/text";
import { inselUm, uebernimmInseln } from "./insel";
import { teileBei } from "./teilen";

/** Null when there is none of this kind. */
export function querwahl({ dom }: EditorView): Range | null {
  const wahl = getSelection();
  if (!wahl?.rangeCount || wahl.isCollapsed) return null;
  const bereich = wahl.getRangeAt(0);
  const quer = inselUm(bereich.startContainer) !== inselUm(bereich.endContainer);
  return quer && dom.contains(bereich.commonAncestorContainer) ? bereich : null;
}

/** Takes out what is selected, and puts the cursor there. Quotations keep what was not. */
function schneideHeraus(view: EditorView, bereich: Range): void {
  const { startContainer, startOffset, endContainer, endOffset } = bereich;
  const [vorn, hinten] = [inselUm(startContainer), inselUm(endContainer)];
  const inhalt = (insel: HTMLElement) => {
    const drin = insel.firstElementChild!;
    drin.dispatchEvent(new Event("focusin")); // a long one is there to its end
    return drin;
  };
  const davor = vorn && teileBei(inhalt(vorn), startContainer, startOffset)[0];
  const dahinter = hinten && teileBei(inhalt(hinten), endContainer, endOffset)[1];
  uebernimmInseln();
  const von = vorn ? view.posAtDOM(vorn, 0) : view.posAtDOM(startContainer, startOffset);
  const bis = hinten ? view.posAtDOM(hinten, 0) + 1 : view.posAtDOM(endContainer, endOffset);
  // The editor has selected other words, and would select them again when this is taken back.
  view.dispatch(view.state.tr.setSelection(Selection.near(view.state.doc.resolve(vorn ? bis : von))));
  const { tr, schema } = view.state;
  const stueck = (insel: HTMLElement | null, html: string | null) =>
    insel && html
      ? [schema.nodes.insel!.create({ ...view.state.doc.nodeAt(view.posAtDOM(insel, 0))!.attrs, html })]
      : [];
  const neue = [
    ...stueck(vorn, davor),
    ...(vorn && hinten ? [schema.nodes.paragraph!.create()] : []),
    ...stueck(hinten, dahinter),
  ];
  // One's own words end where the selection begins, and go on behind it. In a list both may be in the same point.
  const tiefe = tr.doc.resolve(von).sharedDepth(bis) + 1;
  const eigenesEnde = vorn ? von : tr.doc.resolve(von).after(tiefe);
  const eigenerAnfang = hinten ? bis : tr.doc.resolve(bis).before(tiefe);
  if (!hinten) tr.delete(tr.doc.resolve(bis).start(tiefe), bis);
  tr.replaceWith(eigenesEnde, eigenerAnfang, neue);
  if (!vorn) tr.delete(von, tr.doc.resolve(von).end(tiefe));
  const cursor = vorn ? von + (davor ? 1 : 0) : von;
  tr.setSelection(vorn ? Selection.near(tr.doc.resolve(cursor), 1) : TextSelection.create(tr.doc, cursor));
  view.dispatch(closeHistory(tr).scrollIntoView());
  view.focus();
}

/** False when there was no such selection. */
export function entferneQuerwahl(view: EditorView): boolean {
  const bereich = querwahl(view);
  if (bereich) schneideHeraus(view, bereich);
  return Boolean(bereich);
}

function kopiere(bereich: Range, ablage: DataTransfer): void {
  const huelle = document.createElement("div");
  huelle.append(bereich.cloneContents());
  for (const e of huelle.querySelectorAll("[contenteditable]")) e.removeAttribute("contenteditable");
  huelle.firstElementChild?.setAttribute("data-pm-slice", "0 0 []"); // its lines lie as close as they did here
  ablage.setData("text/html", huelle.innerHTML);
  ablage.setData("text/plain", textAusHtml(huelle.innerHTML));
}

/** Keys for the whole text. With any other the editor would read and show its own selection. */
const istBefehl = (e: KeyboardEvent) => (e.ctrlKey || e.metaKey) && /^[ayz]$/i.test(e.key);

/** Where the mouse is in a quotation. In the margin around it that is the place beside the mouse. */
function stelleIn(insel: HTMLElement, { clientX, clientY }: MouseEvent): Range | null {
  const { left, right, top, bottom } = insel.firstElementChild!.getBoundingClientRect();
  const zwischen = (von: number, wert: number, bis: number) => Math.max(von + 1, Math.min(wert, bis - 1));
  return document.caretRangeFromPoint(zwischen(left, clientX, right), zwischen(top, clientY, bottom));
}

function fuehre(view: EditorView): () => void {
  /** The mouse has begun a selection in one's own words. */
  let zieht = false;
  const ende = new AbortController();
  const hoere = <E extends Event>(wo: EventTarget, was: string, tu: (e: E) => void, zuerst = true) =>
    wo.addEventListener(was, tu as (e: Event) => void, { capture: zuerst, signal: ende.signal });

  // Behind the editor, which has taken the press when it begins a selection, and not when something is dragged.
  hoere<MouseEvent>(
    view.dom,
    "mousedown",
    (e) => (zieht = e.button === 0 && e.defaultPrevented && !inselUm(e.target as Node)),
    false,
  );
  hoere(window, "mouseup", () => (zieht = false));
  hoere<MouseEvent>(window, "mousemove", (e) => {
    if (!zieht || !e.buttons) return;
    const insel = inselUm(e.target as Node);
    if (!insel) {
      if (querwahl(view)) view.focus(); // shows the editor's own selection again
      return;
    }
    // The editor would select all of the quotation, and scroll to its end.
    e.preventDefault();
    e.stopImmediatePropagation();
    const ort = stelleIn(insel, e);
    if (!ort || !inselUm(ort.startContainer)) return;
    const anfang = view.domAtPos(view.state.selection.anchor);
    getSelection()!.setBaseAndExtent(anfang.node, anfang.offset, ort.startContainer, ort.startOffset);
  });
  hoere(window, "selectionchange", (e) => querwahl(view) && e.stopPropagation());

  hoere<KeyboardEvent>(view.dom, "keydown", (e) => {
    const schreibt = e.key.length === 1 && !e.ctrlKey && !e.metaKey && !e.altKey;
    if ((!schreibt && !["Backspace", "Delete", "Enter"].includes(e.key)) || !entferneQuerwahl(view)) return;
    e.preventDefault();
    e.stopImmediatePropagation();
    if (schreibt) view.dispatch(view.state.tr.insertText(e.key));
  });
  // What the browser itself would change across an edge is seen, and no part of the text. The menu deletes what is
  // selected, and some keys reach further than the line they are pressed in.
  hoere<InputEvent>(view.dom, "beforeinput", (e) => {
    const [ziel] = e.getTargetRanges();
    if (!ziel || inselUm(ziel.startContainer) === inselUm(ziel.endContainer)) return;
    e.preventDefault();
    e.stopImmediatePropagation();
    if (entferneQuerwahl(view) && e.data) view.dispatch(view.state.tr.insertText(e.data));
  });
  for (const was of ["copy", "cut"])
    hoere<ClipboardEvent>(view.dom, was, (e) => {
      const bereich = querwahl(view);
      if (!bereich) return;
      e.preventDefault();
      e.stopImmediatePropagation();
      kopiere(bereich, e.clipboardData!);
      if (was === "cut") schneideHeraus(view, bereich);
    });
  return () => ende.abort();
}

export const Querwahl = Extension.create({
  name: "querwahl",
  addProseMirrorPlugins: () => [
    new Plugin({
      view: (view) => ({ destroy: fuehre(view) }),
      props: { handleDOMEvents: { keydown: (view, e) => !istBefehl(e) && querwahl(view) !== null } },
    }),
  ],
});
