import { Selection } from "@tiptap/pm/state";
import type { Editor } from "@tiptap/react";
import { absatzHtml } from "../../grund/text";
import { uebernimmInseln, zitatbeginn } from "../../teile/schreiben/insel";
import { unterschied } from "../../grund/unterschied";

export interface Stelle {
  von: number;
  bis: number;
  text: string;
}

/**
 * What the user has marked, else all they have written themselves. That ends before the first thing that is
 * no text, such as signature, quotation, table or picture, so that none of these can get lost. `mehr`: they have
 * written on behind it.
 */
export function eigentext(editor: Editor): Stelle & { mehr: boolean } {
  uebernimmInseln();
  const { doc, selection } = editor.state;
  let von = selection.empty ? 0 : selection.from;
  let bis = selection.empty ? doc.content.size : selection.to;
  let ende = bis;
  doc.forEach((block, stelle) => {
    if (["signatur", "zitat"].includes(block.attrs.art as string) && stelle >= von && stelle < ende)
      ende = zitatbeginn(doc, stelle);
    let nurText = block.type.name !== "insel";
    block.descendants((n) => void (nurText &&= n.type.name !== "image"));
    if (nurText || stelle + block.nodeSize <= von) return;
    if (stelle >= bis) return;
    bis = Math.max(von, zitatbeginn(doc, stelle));
  });
  von = Math.min(von, bis);
  return { von, bis, text: textVon(doc, von, bis), mehr: ende > bis && !!textVon(doc, bis, ende).trim() };
}

/** The text of a passage, and where each of its characters stands. */
function lies(doc: Editor["state"]["doc"], von: number, bis: number): { text: string; orte: number[] } {
  let text = "";
  const orte: number[] = [];
  const dazu = (zeichen: string, ort: (i: number) => number) => {
    for (let i = 0; i < zeichen.length; i++) orte.push(ort(i));
    text += zeichen;
  };
  let ende = von;
  let erste = true;
  doc.nodesBetween(von, bis, (n, stelle, eltern) => {
    if (!n.isTextblock) return true;
    const beginn = Math.max(von, stelle + 1);
    if (!erste) dazu("\n", () => ende);
    erste = false;
    if (eltern?.type.name === "listItem") dazu(PUNKT, () => beginn);
    n.forEach((teil, versatz) => {
      const ort = stelle + 1 + versatz;
      if (ort + teil.nodeSize <= von || ort >= bis) return;
      const ab = Math.max(0, von - ort);
      dazu(teil.isText ? teil.text!.slice(ab, bis - ort) : "\n", (i) => ort + ab + i);
    });
    ende = Math.min(bis, stelle + 1 + n.content.size);
    return false;
  });
  orte.push(ende);
  return { text, orte };
}

const textVon = (doc: Editor["state"]["doc"], von: number, bis: number): string => lies(doc, von, bis).text;

/** A list's items begin with it. */
const PUNKT = "- ";

/** The space around a text is the user's, whatever a model returns. */
export function mitRand(alt: string, neu: string): string {
  const kern = alt.trim();
  const beginn = alt.indexOf(kern);
  return alt.slice(0, beginn) + neu.trim() + alt.slice(beginn + kern.length);
}

/** Puts a new version of a passage in its place. Only the words that differ change, so that links, formatting
 *  and whatever else hangs on the others stay. */
export function ersetze(editor: Editor, { von, bis }: Stelle, neu: string): void {
  const { text: alt, orte } = lies(editor.state.doc, von, bis);
  const stuecke = unterschied(alt, neu);
  // Where items of a list come or go, there is no other way than to write it anew.
  const punkte = (text: string) =>
    text
      .split("\n")
      .map((z) => z.startsWith(PUNKT))
      .join();
  if (punkte(alt) !== punkte(neu)) {
    editor.chain().focus().insertContentAt({ from: von, to: bis }, zeilenHtml(neu)).run();
    return;
  }
  const { tr } = editor.state;
  let ort = 0;
  let weg = 0;
  for (const [i, s] of stuecke.entries()) {
    if (s.art === "weg") weg = s.text.length;
    if (s.art === "neu" || (s.art === "weg" && stuecke[i + 1]?.art !== "neu")) {
      const ab = tr.mapping.map(orte[ort]!);
      const zeilen = (s.art === "neu" ? s.text : "").split("\n");
      const bisDahin = tr.mapping.map(orte[ort + weg]!);
      if (zeilen[0]) tr.insertText(zeilen[0], ab, bisDahin);
      else if (bisDahin > ab) tr.delete(ab, bisDahin);
      let hier = ab + zeilen[0]!.length;
      for (const zeile of zeilen.slice(1)) {
        tr.split(hier);
        hier += 2;
        if (zeile) tr.insertText(zeile, hier);
        hier += zeile.length;
      }
      ort += weg;
      weg = 0;
    }
    if (s.art === "gleich") ort += s.text.length;
  }
  // What stays marked would go with the next key.
  if (!tr.selection.empty) tr.setSelection(Selection.near(tr.selection.$to, -1));
  editor.view.dispatch(tr);
  editor.commands.focus();
}

/** Finds a passage again, whatever is written or marked meanwhile. */
export function verfolge(editor: Editor, { von, bis }: Stelle): () => Stelle {
  editor.on("transaction", ({ transaction: { mapping } }) => {
    von = mapping.map(von, 1);
    bis = Math.max(von, mapping.map(bis, -1));
  });
  return () => {
    uebernimmInseln();
    return { von, bis, text: textVon(editor.state.doc, von, bis) };
  };
}

/** Lines of text as the editor takes them; lines that begin with "- " become a list. */
export function zeilenHtml(text: string): string {
  return text
    .split("\n")
    .map((z) => (z.startsWith("- ") ? `<li>${absatzHtml(z.slice(2))}</li>` : absatzHtml(z)))
    .join("")
    .replace(/(<li>.*?<\/li>)+/g, "<ul>$&</ul>");
}
