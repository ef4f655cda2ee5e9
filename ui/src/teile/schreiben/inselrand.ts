// Keys at the edge of a quotation, a signature or a table. The browser would draw the paragraphs on its two sides
// together, and Ctrl+Z would give back only one of them.

import { Selection } from "@tiptap/pm/state";
import type { Editor } from "@tiptap/react";
import { zelleUm } from "./einzug";

type Richtung = -1 | 1;

/** Puts the cursor into the one that begins there. */
function betrete({ view }: Editor, stelle: number, ans: "start" | "end"): void {
  const inhalt = (view.nodeDOM(stelle) as HTMLElement).firstElementChild as HTMLElement;
  inhalt.focus();
  const wahl = getSelection()!;
  // Beside a table there is no line.
  const rand = ans === "end" ? inhalt.lastElementChild : inhalt.firstElementChild;
  const zellen = rand?.matches("table") ? rand.querySelectorAll("td, th") : [];
  wahl.selectAllChildren([...zellen].at(ans === "end" ? -1 : 0) ?? inhalt);
  if (ans === "end") wahl.collapseToEnd();
  else wahl.collapseToStart();
}

/**
 * Backspace behind a quotation, a signature or a table, and Delete before one, lead into it. The editor would take all
 * of it away, where somebody only closes a blank line.
 */
export function geheInInsel(editor: Editor, richtung: Richtung): boolean {
  const { state, view } = editor;
  const { $from, empty } = state.selection;
  const { parent, parentOffset, depth } = $from;
  if (!empty || !depth || parentOffset !== (richtung < 0 ? 0 : parent.content.size)) return false;
  const nachbar = $from.node(-1).maybeChild($from.index(-1) + richtung);
  if (nachbar?.type.name !== "insel") return false;
  const leer = !parent.content.size && $from.after() < state.doc.content.size;
  if (leer) view.dispatch(state.tr.delete($from.before(), $from.after()));
  const stelle = richtung < 0 ? $from.before() - nachbar.nodeSize : leer ? $from.before() : $from.after();
  betrete(editor, stelle, richtung < 0 ? "end" : "start");
  return true;
}

/** The same keys at its own edge lead out again. `stelle`: where it stands. */
export function geheAusInsel(editor: Editor, stelle: number, richtung: Richtung): void {
  const { state, view } = editor;
  const rand = state.doc.resolve(richtung < 0 ? stelle : stelle + 1);
  const nachbar = richtung < 0 ? rand.nodeBefore : rand.nodeAfter;
  if (!nachbar) return;
  const [von, bis] =
    richtung < 0 ? [rand.pos - nachbar.nodeSize, rand.pos] : [rand.pos, rand.pos + nachbar.nodeSize];
  if (nachbar.type.name === "insel") return betrete(editor, von, richtung < 0 ? "end" : "start");
  if (nachbar.isTextblock && !nachbar.content.size && bis < state.doc.content.size)
    return view.dispatch(state.tr.delete(von, bis));
  view.dispatch(state.tr.setSelection(Selection.near(rand, richtung)).scrollIntoView());
  view.focus();
}

/** Ctrl+Home and Ctrl+End. On the browser's way out of a quotation the cursor is put back where it stood before. */
export function springeAn(editor: Editor, ans: "start" | "end"): true {
  const { state, view } = editor;
  const { doc, tr } = state;
  if (ans === "start" && doc.firstChild?.type.name === "insel") {
    betrete(editor, 0, ans);
    return true;
  }
  view.dispatch(
    tr.setSelection(ans === "start" ? Selection.atStart(doc) : Selection.atEnd(doc)).scrollIntoView(),
  );
  view.focus();
  // The editor itself knows of no bar that lies over the first line.
  if (ans === "start") (view.dom.firstElementChild as HTMLElement).scrollIntoView({ block: "nearest" });
  return true;
}

/** What one sees, beside letters. The break that ends a line isn't one of them, but a blank line is. */
function istSichtbar(e: Element): boolean {
  if (e.localName !== "br") return e.matches("img, table, hr, video");
  return !e.previousSibling || e.previousSibling.nodeName === "BR" || e.nextSibling !== null;
}

/** Whether nothing that one sees stands between the cursor and this edge of it. In tables each cell has its own. */
export function amRand(inhalt: HTMLElement, richtung: Richtung): boolean {
  const { focusNode: ort, focusOffset, isCollapsed } = getSelection()!;
  if (!ort || !isCollapsed || !inhalt.contains(ort) || zelleUm(ort)) return false;
  const bereich = document.createRange();
  bereich.selectNodeContents(inhalt);
  const suche = document.createTreeWalker(inhalt, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  if (richtung > 0) while (suche.lastChild());
  const weiter = () => (richtung < 0 ? suche.nextNode() : suche.previousNode());
  for (let da = richtung < 0 ? weiter() : suche.currentNode; da && da !== inhalt; da = weiter()) {
    if (da instanceof Text) {
      const sichtbar = richtung < 0 ? da.data.search(/[^ \t\r\n]/) : da.data.search(/[^ \t\r\n][ \t\r\n]*$/);
      if (sichtbar < 0) continue;
      if (richtung < 0) bereich.setEnd(da, sichtbar);
      else bereich.setStart(da, sichtbar + 1);
    } else if (!istSichtbar(da as Element)) continue;
    else if (richtung < 0) bereich.setEndBefore(da);
    else bereich.setStartAfter(da);
    break;
  }
  return bereich.isPointInRange(ort, focusOffset);
}

/** Where the cursor goes. */
type Ort = [Node, number];

/**
 * Makes its content that of another element, and tells where they differ. What is the same in both stays as it is:
 * pictures would blink.
 */
export function gleicheAn(alt: Element, neu: Element): Ort {
  const [weg, dazu] = [[...alt.childNodes], [...neu.childNodes]];
  let dahinter: ChildNode | null = null;
  while (weg[0]?.isEqualNode(dazu[0] ?? null)) {
    weg.shift();
    dazu.shift();
  }
  while (weg.at(-1)?.isEqualNode(dazu.at(-1) ?? null)) {
    dahinter = weg.pop()!;
    dazu.pop();
  }
  const [eines, anderes] = weg.length === 1 && dazu.length === 1 ? [weg[0], dazu[0]] : [];
  if (eines instanceof Text && anderes instanceof Text) {
    const davor = eines.data;
    eines.data = anderes.data;
    let stelle = eines.length;
    for (let i = davor.length; stelle && i && eines.data[stelle - 1] === davor[i - 1]; i--) stelle--;
    return [eines, stelle];
  }
  if (eines instanceof Element && eines.cloneNode(false).isEqualNode(anderes!.cloneNode(false)))
    return gleicheAn(eines, anderes as Element);
  for (const kind of weg) kind.remove();
  for (const kind of dazu) alt.insertBefore(kind, dahinter);
  return [alt, dahinter ? [...alt.childNodes].indexOf(dahinter) : alt.childNodes.length];
}
