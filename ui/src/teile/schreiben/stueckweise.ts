// A long text comes into an editor piece by piece: thousands of lines at once hold the window for seconds.

import { DOMParser as Leser, type Node as Dokument, type ParseOptions, type Schema } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import type { Editor } from "@tiptap/react";
import { liesFremdes } from "../../grund/fremd";
import { istBlock } from "../../grund/gestalt";
import { bereinigen } from "../../grund/reinigen";

/** So many characters an editor lays out in a moment, and as much as so many an element takes. */
const STUECK = 60_000;
const ELEMENT = 40;
/** What would look different in two pieces. */
const GANZES = "table, ol, ul, [data-qd-zitat]";

const gewicht = (was: ChildNode): number =>
  (was.textContent?.length ?? 0) +
  (was instanceof Element ? ELEMENT * (was.getElementsByTagName("*").length + 1) : 0);

/** Where the next piece begins: behind a paragraph or a line, so that both are whole. */
function schnittstelle(eltern: Element, platz: number): ChildNode | null {
  for (const kind of eltern.childNodes) {
    if (platz <= 0 && /^(br|p|div)$/i.test(kind.previousSibling?.nodeName ?? "")) return kind;
    const schwer = gewicht(kind);
    const innen = schwer > platz && platz > 0 && kind instanceof Element && !kind.matches(GANZES);
    const drin = innen ? schnittstelle(kind, platz) : null;
    if (drin) return drin;
    platz -= schwer;
  }
  return null;
}

/**
 * Takes out what stands from there on, in copies of the elements around it. A range would do the same, and take the
 * browser minutes for it.
 */
function trenneAb(stelle: ChildNode, wurzel: Element): string {
  let drin: Element | null = null;
  let kind: ChildNode | null = stelle;
  for (let eltern = stelle.parentElement!; ; eltern = eltern.parentElement!) {
    const huelle = eltern.cloneNode(false) as Element;
    if (drin) huelle.append(drin);
    while (kind) {
      const naechstes: ChildNode | null = kind.nextSibling;
      huelle.append(kind);
      kind = naechstes;
    }
    if (eltern === wurzel) return huelle.innerHTML;
    drin = huelle;
    kind = eltern.nextSibling;
  }
}

/** The clean beginning of HTML, and all that follows as it came. Both together are the whole text. */
export function schneide(html: string, stueck = STUECK): { anfang: string; rest: string } {
  const body = html.length > stueck ? liesFremdes(html).body : null;
  const stelle = body && schnittstelle(body, stueck);
  if (!stelle) return { anfang: bereinigen(html), rest: "" };
  // The editor makes a paragraph of what stands before it.
  if (stelle.previousSibling!.nodeName === "BR") stelle.previousSibling!.remove();
  const rest = trenneAb(stelle, body);
  return { anfang: bereinigen(body.innerHTML), rest };
}

const UMBRUCH = /^[ \t]*\n[ \t\n]*$/;

/**
 * What an editor makes of HTML. A line break between two words is a blank, between two blocks it is nothing. The
 * editor's own way takes out both, and "12" and "5 Tage" become "125 Tage".
 */
export function alsDokument(html: string, schema: Schema, wie?: ParseOptions): Dokument {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  const texte = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  const lose: Text[] = [];
  for (let text = texte.nextNode() as Text | null; text; text = texte.nextNode() as Text | null)
    if (
      UMBRUCH.test(text.data) &&
      [text.previousSibling, text.nextSibling].some((e) => e instanceof Element && istBlock(e))
    )
      lose.push(text);
  for (const text of lose) text.remove();
  return Leser.fromSchema(schema).parse(body, wie);
}

/** Shows the next piece behind what is there. For the user nothing has changed. */
export function fuegeAn(editor: Editor, html: string): void {
  const { tr, doc, schema } = editor.state;
  const { content } = alsDokument(html, schema);
  editor.view.dispatch(
    tr.insert(doc.content.size, content).setMeta("preventUpdate", true).setMeta("addToHistory", false),
  );
}

/** HTML of an editor keeps each blank: somebody may be about to go on behind it. */
export const WIE_GESCHRIEBEN = { preserveWhitespace: "full" } as const;

/**
 * Shows what the text says by now, as it was changed elsewhere. What stays the same stays in its place, and so does
 * the cursor. `eigenes`: as an editor has written it.
 */
export function ersetze(editor: Editor, html: string, eigenes = false): void {
  const { tr, doc, schema, selection } = editor.state;
  const neu = alsDokument(html, schema, eigenes ? WIE_GESCHRIEBEN : {});
  const von = doc.content.findDiffStart(neu.content);
  const ende = doc.content.findDiffEnd(neu.content);
  if (von === null || !ende) return;
  // In "aab" and "ab" both searches find the same "a".
  const doppelt = Math.max(0, von - Math.min(ende.a, ende.b));
  const [bisher, jetzt] = [ende.a + doppelt, ende.b + doppelt];
  tr.replace(von, bisher, neu.slice(von, jetzt));
  const stelle = (hier: number) => {
    const dort = hier <= von ? hier : hier >= bisher ? hier + jetzt - bisher : Math.min(hier, jetzt);
    return tr.doc.resolve(Math.min(dort, tr.doc.content.size));
  };
  if (selection instanceof TextSelection)
    tr.setSelection(TextSelection.between(stelle(selection.anchor), stelle(selection.head)));
  editor.view.dispatch(tr.setMeta("preventUpdate", true).setMeta("addToHistory", false));
}
