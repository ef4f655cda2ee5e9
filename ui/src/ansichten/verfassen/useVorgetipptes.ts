import { TextSelection } from "@tiptap/pm/state";
import type { Editor } from "@tiptap/react";
import { useEffect, useRef } from "react";
import { flushSync } from "react-dom";
import { befehle } from "../../befehle";
import { holeVorgetipptes } from "../../grund/vortippen";
import { LUECKE } from "../../teile/schreiben/einzug";
import { zerlege } from "./empfaenger";
import type { Briefstand } from "./useBriefstand";

/** Writes at this place of the text as the keys would have done, and puts the cursor behind it. Answers where that is. */
export function tippe(editor: Editor, text: string, stelle: number): number {
  const tr = editor.state.tr;
  for (const zeichen of text) {
    const ort = tr.doc.resolve(stelle);
    if (zeichen === "\n") {
      tr.split(stelle);
      stelle += 2;
    } else if (zeichen !== "\b") {
      const steht = zeichen === "\t" ? LUECKE : zeichen;
      tr.insertText(steht, stelle);
      stelle += steht.length;
    } else if (ort.parentOffset) {
      const davor = [...(ort.nodeBefore?.text ?? " ")].at(-1)!.length;
      tr.delete(stelle - davor, stelle);
      stelle -= davor;
    } else if (ort.index(0) && tr.doc.resolve(stelle - 1).nodeBefore?.isTextblock) {
      tr.join(stelle - 1);
      stelle -= 2;
    }
  }
  editor.view.dispatch(tr.setSelection(TextSelection.create(tr.doc, stelle)));
  return stelle;
}

/** The same in a line, where a new entry begins instead of a new paragraph. */
export function alsZeile(text: string): string {
  let zeile = "";
  for (const zeichen of text)
    zeile = zeichen === "\b" ? [...zeile].slice(0, -1).join("") : zeile + (zeichen === "\n" ? ";" : zeichen);
  return zeile;
}

/** What goes into the recipients, the subject and the text, as far as the keys have led. */
export function aufFelder(getippt: string): string[] {
  const [, an = "", weiter, betreff = "", text] =
    /^([^\t]*)(\t([^\t\n]*)(?:[\t\n]([^]*))?)?$/.exec(getippt) ?? [];
  if (weiter === undefined) return [an];
  return text === undefined ? [an, betreff] : [an, betreff, text];
}

/** Writes it where the letter's cursor stands first. Answers where the keys have led, when that is elsewhere. */
function schreibe(
  { setze, editor: { current: editor } }: Briefstand,
  text: string,
  ort: "an" | "text",
): HTMLElement | null {
  if (!editor || !text) return null;
  if (ort === "text") {
    tippe(editor, text, editor.state.selection.from);
    return null;
  }
  const [an = "", betreff, inhalt] = aufFelder(text);
  flushSync(() =>
    setze(({ an: da }) =>
      betreff === undefined
        ? { an: { ...da, text: alsZeile(an) } }
        : { an: { fest: [...da.fest, ...zerlege(alsZeile(an))], text: "" }, betreff: alsZeile(betreff) },
    ),
  );
  if (inhalt === undefined) return betreff === undefined ? null : document.getElementById("qd-betreff");
  tippe(editor, inhalt, 1);
  return editor.view.dom;
}

/** What was typed before the letter stood is written into it, and then its window takes the keys. */
export function useVorgetipptes(
  token: string,
  vorgetippt: boolean,
  brief: Briefstand,
  ort: "an" | "text",
): void {
  const aktuell = useRef(brief);
  aktuell.current = brief;
  useEffect(() => {
    if (!token) return;
    void (vorgetippt ? holeVorgetipptes(token) : Promise.resolve("")).then(async (text) => {
      const ziel = schreibe(aktuell.current, text, ort);
      ziel?.focus({ preventScroll: true });
      await befehle.tasten_nehmen();
    });
  }, [token, vorgetippt, ort]);
}
