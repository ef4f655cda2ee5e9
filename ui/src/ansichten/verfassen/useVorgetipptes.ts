import type { Editor } from "@tiptap/react";
import { useEffect, useLayoutEffect } from "react";
import { flushSync } from "react-dom";
import { holeVorgetipptes } from "../../grund/vortippen";
import type { Briefstand } from "./useBriefstand";

/** Writes at this place of the text as the keys would have done. Answers where the next key writes. */
export function tippe(editor: Editor, text: string, stelle: number): number {
  const tr = editor.state.tr;
  for (const zeichen of text) {
    const ort = tr.doc.resolve(stelle);
    if (zeichen === "\n") {
      tr.split(stelle);
      stelle += 2;
    } else if (zeichen !== "\b") {
      tr.insertText(zeichen, stelle);
      stelle += zeichen.length;
    } else if (ort.parentOffset) {
      const davor = [...(ort.nodeBefore?.text ?? " ")].at(-1)!.length;
      tr.delete(stelle - davor, stelle);
      stelle -= davor;
    } else if (ort.index(0) && tr.doc.resolve(stelle - 1).nodeBefore?.isTextblock) {
      tr.join(stelle - 1);
      stelle -= 2;
    }
  }
  editor.view.dispatch(tr);
  return stelle;
}

/** The same in a line, where a new entry begins instead of a new paragraph. */
export function alsZeile(text: string): string {
  let zeile = "";
  for (const zeichen of text)
    zeile = zeichen === "\b" ? [...zeile].slice(0, -1).join("") : zeile + (zeichen === "\n" ? ";" : zeichen);
  return zeile;
}

/** What was typed before the letter stood is written where its cursor stands first. */
export function useVorgetipptes(token: string, { editor, setze }: Briefstand, ort: "an" | "text"): void {
  // The line has the keyboard from this moment on, and its next key reads from the page what stands there already.
  useLayoutEffect(() => {
    if (!token || ort !== "an") return;
    const ersetze = (alt: string, neu: string) =>
      setze(({ an }) => ({ an: { ...an, text: alsZeile(neu) + an.text.slice(alsZeile(alt).length) } }));
    let bisher = "";
    return holeVorgetipptes(
      token,
      (text) => ersetze("", text),
      (text) => flushSync(() => ersetze(bisher, (bisher += text))),
    );
  }, [token, setze, ort]);
  useEffect(() => {
    const feld = editor.current;
    if (!token || !feld || ort !== "text") return;
    const anfang = feld.state.selection.from;
    let ende = anfang;
    return holeVorgetipptes(
      token,
      (text) => void tippe(feld, text, anfang),
      (text) => void (ende = tippe(feld, text, ende)),
    );
  }, [token, editor, ort]);
}
