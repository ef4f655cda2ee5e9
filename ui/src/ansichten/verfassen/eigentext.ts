import { Mark } from "@tiptap/pm/model";
import { Selection, type Transaction } from "@tiptap/pm/state";
import type { Editor } from "@tiptap/react";
import { absatzHtml } from "../../grund/text";
import { uebernimmInseln, zitatbeginn, type Inselart } from "../../teile/schreiben/insel";
import { unterschied, type Stueck } from "../../grund/unterschied";

type Dokument = Editor["state"]["doc"];

export interface Stelle {
  von: number;
  bis: number;
  text: string;
}

/** What stands in the text for things that are none. A model has to leave them where they are. */
const INSELN: Record<Inselart, string> = {
  tabelle: "\n[Tabelle]\n",
  zitat: "\n[Zitat]\n",
  signatur: "\n[Signatur]\n",
};
const BILD = "[Bild]";
const MARKE = /\[(?:Tabelle|Zitat|Signatur|Bild)\]/;

/** The passages between tables, pictures and the like, and what stands behind each of them but the last. */
function teile(doc: Dokument, von: number, bis: number): { stellen: Stelle[]; marken: string[] } {
  const stellen: Stelle[] = [];
  const marken: string[] = [];
  let ab = von;
  const bisHier = (ende: number) =>
    stellen.push({ von: ab, bis: Math.max(ab, ende), text: lies(doc, ab, Math.max(ab, ende)).text });
  doc.nodesBetween(von, bis, (n, stelle) => {
    const insel = n.type.name === "insel";
    if (!insel && n.type.name !== "image") return true;
    bisHier(insel ? zitatbeginn(doc, stelle) : stelle);
    marken.push(insel ? INSELN[n.attrs.art as Inselart] : BILD);
    ab = stelle + n.nodeSize;
    return false;
  });
  bisHier(bis);
  return { stellen, marken };
}

const textVon = (doc: Dokument, von: number, bis: number): string => {
  const { stellen, marken } = teile(doc, von, bis);
  return stellen.map(({ text }, i) => text + (marken[i] ?? "")).join("");
};

/** What the user has marked, else all they have written themselves, also behind a table or between quotations. */
export function eigentext(editor: Editor): Stelle {
  uebernimmInseln();
  const { doc, selection } = editor.state;
  const { stellen } = selection.empty
    ? teile(doc, 0, doc.content.size)
    : teile(doc, selection.from, selection.to);
  const eigene = stellen.filter(({ text }) => text.trim());
  const { von } = eigene[0] ?? stellen[0]!;
  const { bis } = eigene.at(-1) ?? stellen[0]!;
  return { von, bis, text: textVon(doc, von, bis) };
}

/** Behind the last words that the user has written, above signature and quotation: there they go on. */
export function eigenesEnde(editor: Editor): number {
  const { von, bis } = eigentext(editor);
  const { doc } = editor.state;
  let ende = Selection.atStart(doc).from;
  doc.nodesBetween(von, bis, (n, stelle) => {
    if (n.isTextblock && n.content.size) ende = stelle + 1 + n.content.size;
  });
  return ende;
}

/** A new version of a text, parted where the old one is; null when it doesn't keep what stands between. */
function geteilt(neu: string, marken: readonly string[]): string[] | null {
  if (!marken.length) return [neu];
  const gefunden = neu.match(new RegExp(MARKE, "g")) ?? [];
  return gefunden.join() === marken.map((m) => m.trim()).join() ? neu.split(MARKE) : null;
}

/** Whether a new version leaves tables, pictures and quotations where they are. */
export const behaeltAlles = (alt: string, neu: string): boolean =>
  geteilt(neu, alt.match(new RegExp(MARKE, "g")) ?? []) !== null;

/** The text of a passage, and where each of its characters stands. */
function lies(doc: Dokument, von: number, bis: number): { text: string; orte: number[] } {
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

/** A list's items begin with it. */
const PUNKT = "- ";

/** The space around a text is the user's, whatever a model returns. */
export function mitRand(alt: string, neu: string): string {
  const kern = alt.trim();
  const beginn = alt.indexOf(kern);
  return alt.slice(0, beginn) + neu.trim() + alt.slice(beginn + kern.length);
}

/** The new version of a text that was written on meanwhile, with what has come; null when it was changed otherwise. */
export function mitFortsetzung(alt: string, neu: string, jetzt: string): string | null {
  const kern = alt.trimEnd();
  const rand = alt.slice(kern.length);
  if (!jetzt.startsWith(kern) || !jetzt.endsWith(rand) || jetzt.length < alt.length) return null;
  const dazu = jetzt.slice(kern.length, jetzt.length - rand.length);
  // The last word may not have been finished.
  return /^[\p{L}\p{N}]/u.test(dazu) ? null : neu.trimEnd() + dazu + rand;
}

/** Puts a new version of a passage in its place. Only the words that differ change, so that links, formatting
 *  and whatever else hangs on the others stay. False when it doesn't fit any more. */
export function ersetze(editor: Editor, { von, bis }: Stelle, neu: string): boolean {
  const { doc } = editor.state;
  const { stellen, marken } = teile(doc, von, bis);
  const neue = geteilt(neu, marken);
  if (!neue || stellen.some(({ text }, i) => !text.trim() && marken.length && neue[i]!.trim())) return false;
  const kette = editor.chain().focus();
  // From the end, so that what is still to come stays where it is.
  for (const [i, stelle] of [...stellen.entries()].reverse()) {
    const text = marken.length ? mitRand(stelle.text, neue[i]!) : neue[i]!;
    if (text === stelle.text) continue;
    // Where items of a list come or go, there is no other way than to write it anew.
    if (punkte(stelle.text) !== punkte(text))
      kette.insertContentAt({ from: stelle.von, to: stelle.bis }, zeilenHtml(text));
    else kette.command(({ tr }) => ersetzeWorte(tr, lies(doc, stelle.von, stelle.bis), text));
    kette.command(({ tr }) => uebertrageMarken(doc, stelle, tr));
  }
  return kette.run();
}

const punkte = (text: string): string =>
  text
    .split("\n")
    .map((z) => z.startsWith(PUNKT))
    .join();

/** As long as before. */
const klein = (text: string): string => text.replace(/[A-ZÀ-Þ]/g, (z) => z.toLowerCase());

/** What differs, word for word. One that only got a capital, or lost it, has taken its own place. */
function* aenderungen(alt: string, neu: string): Generator<Stueck> {
  let a = 0;
  let n = 0;
  for (const { art, text } of unterschied(klein(alt), klein(neu)))
    for (const [wort] of art === "gleich" ? text.matchAll(/[\p{L}\p{N}]+|[^\p{L}\p{N}]+/gu) : [[text]]) {
      const vorher = art === "neu" ? "" : alt.slice(a, (a += wort.length));
      const jetzt = art === "weg" ? "" : neu.slice(n, (n += wort.length));
      if (vorher === jetzt) yield { art: "gleich", text: jetzt };
      else {
        if (vorher) yield { art: "weg", text: vorher };
        if (jetzt) yield { art: "neu", text: jetzt };
      }
    }
}

function ersetzeWorte(tr: Transaction, { text: alt, orte }: ReturnType<typeof lies>, neu: string): true {
  const stuecke = [...aenderungen(alt, neu)];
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
  return true;
}

/** Words keep their link and their formatting, and what is written in a word's place takes them over. */
function uebertrageMarken(vorher: Dokument, { von, bis }: Stelle, tr: Transaction): true {
  const alt = lies(vorher, von, bis);
  const neu = lies(tr.doc, von, tr.mapping.map(bis));
  // Where a list's item begins no character stands.
  const marken = alt.orte.map((ort, i) =>
    ort === alt.orte[i + 1] ? Mark.none : (vorher.nodeAt(ort)?.marks ?? Mark.none),
  );
  let a = 0;
  let n = 0;
  const gib = (laenge: number, marks: readonly Mark[]) => {
    for (const m of marks) tr.addMark(neu.orte[n]!, neu.orte[n + laenge]!, m);
    n += laenge;
  };
  let ersetzt = Mark.none;
  for (const { art, text } of aenderungen(alt.text, neu.text)) {
    const da = art === "neu" ? [] : marken.slice(a, (a += text.length));
    if (art === "neu") gib(text.length, ersetzt);
    if (art === "gleich")
      for (let i = 0, ende; i < da.length; i = ende) {
        for (ende = i + 1; da[ende] === da[i];) ende++;
        gib(ende - i, da[i]!);
      }
    ersetzt =
      art === "weg" ? (da.find((m) => m.some(({ type }) => type.name === "link")) ?? da[0]!) : Mark.none;
  }
  return true;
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
