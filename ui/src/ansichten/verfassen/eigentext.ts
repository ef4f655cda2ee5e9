import type { Editor } from "@tiptap/react";
import { absatzHtml } from "../../grund/text";
import { uebernimmInseln } from "../../teile/schreiben/insel";

export interface Stelle {
  von: number;
  bis: number;
  text: string;
}

/**
 * What the user has marked, else all they have written themselves. That ends before the first thing that is
 * no text, such as signature, quotation, table or picture, so that none of these can get lost.
 */
export function eigentext(editor: Editor): Stelle {
  uebernimmInseln();
  const { doc, selection } = editor.state;
  let von = selection.empty ? 0 : selection.from;
  let bis = selection.empty ? doc.content.size : selection.to;
  doc.forEach((block, stelle) => {
    let nurText = block.type.name !== "insel";
    block.descendants((n) => void (nurText &&= n.type.name !== "image"));
    if (nurText || stelle + block.nodeSize <= von) return;
    if (stelle >= bis) return;
    // The line that introduces a quotation belongs to it.
    const davor = doc.resolve(stelle).nodeBefore;
    const kopf = davor && /^Am .+ schrieb .+:$/.test(davor.textContent) ? davor.nodeSize : 0;
    bis = Math.max(von, stelle - kopf);
  });
  von = Math.min(von, bis);
  return { von, bis, text: textVon(doc, von, bis) };
}

function textVon(doc: Editor["state"]["doc"], von: number, bis: number): string {
  const zeilen: string[] = [];
  doc.nodesBetween(von, bis, (n, stelle, eltern) => {
    if (!n.isTextblock) return true;
    const ab = Math.max(0, von - stelle - 1);
    const text = n.textBetween(ab, Math.min(n.content.size, bis - stelle - 1), undefined, "\n");
    zeilen.push((eltern?.type.name === "listItem" ? "- " : "") + text);
    return false;
  });
  return zeilen.join("\n");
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
