import type { Editor } from "@tiptap/react";
import { useEffect, useLayoutEffect, useRef } from "react";
import { flushSync } from "react-dom";
import { holeVorgetipptes } from "../../grund/vortippen";
import { LUECKE } from "../../teile/schreiben/einzug";
import { zerlege } from "./empfaenger";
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

/** What goes into the recipients, the subject and the text, as far as the keys have led. */
export function aufFelder(getippt: string): string[] {
  const [, an = "", weiter, betreff = "", text] =
    /^([^\t]*)(\t([^\t\n]*)(?:[\t\n]([^]*))?)?$/.exec(getippt) ?? [];
  if (weiter === undefined) return [an];
  return text === undefined ? [an, betreff] : [an, betreff, text];
}

/** What has been typed into a new letter before it stood, in the fields that Tab led to. */
class Vorgetipptes {
  private dort = "";
  private hier = "";
  /** What stands in each field because of it. The last one has the keys. */
  private felder = [""];
  private textende = 1;

  constructor(private readonly brief: Briefstand) {}

  nimm(hier: string, dort: string): void {
    this.hier += hier;
    this.dort += dort;
    const { setze, jetzt, editor } = this.brief;
    const { an, betreff } = jetzt();
    const alt = this.felder;
    const [altAn, altBetreff] = [alsZeile(alt[0]!), alsZeile(alt[1] ?? "")];
    let seither = [an.text.slice(altAn.length), betreff.slice(altBetreff.length), ""][alt.length - 1]!;
    let neu = aufFelder(this.dort + this.hier);
    if (neu.length > alt.length) {
      // Keys that came since then were meant for the field to which the earlier ones lead.
      this.hier += seither;
      seither = "";
      neu = aufFelder(this.dort + this.hier);
    }
    this.felder = neu;
    const zeile = (i: number) => alsZeile(neu[i] ?? "") + (neu.length - 1 === i ? seither : "");
    const vorher = new Set(zerlege(altAn));
    const andere = an.fest.filter((e) => !vorher.has(e));
    setze({
      an:
        neu.length === 1 ? { ...an, text: zeile(0) } : { fest: [...zerlege(zeile(0)), ...andere], text: "" },
      betreff: neu.length === 1 ? betreff : zeile(1),
    });
    if (neu.length === 2 && alt.length < 2) document.getElementById("qd-betreff")?.focus();
    if (neu[2] !== alt[2] && editor.current) this.schreibe(editor.current, neu[2]!, alt.length < 3);
  }

  /** The text is there a moment later than the lines above it. */
  textSteht(): void {
    const { current } = this.brief.editor;
    if (current && this.felder.length === 3) this.schreibe(current, this.felder[2]!, true);
  }

  private schreibe(editor: Editor, text: string, gehHin: boolean): void {
    editor.view.dispatch(editor.state.tr.delete(1, this.textende));
    this.textende = tippe(editor, text, 1);
    if (!gehHin) return;
    editor.commands.setTextSelection(this.textende);
    editor.view.focus();
  }
}

/** What was typed before the letter stood is written where its cursor stands first. */
export function useVorgetipptes(token: string, brief: Briefstand, ort: "an" | "text"): void {
  const { editor } = brief;
  const aktuell = useRef(brief);
  aktuell.current = brief;
  // The line has the keyboard from this moment on, and its next key reads from the page what stands there already.
  const vorgetippt = useRef<Vorgetipptes>(undefined);
  useLayoutEffect(() => {
    if (!token || ort !== "an") return;
    const v = (vorgetippt.current = new Vorgetipptes(aktuell.current));
    return holeVorgetipptes(
      token,
      (text) => v.nimm(text, ""),
      (text) => flushSync(() => v.nimm("", text)),
    );
  }, [token, ort]);
  useEffect(() => vorgetippt.current?.textSteht(), []);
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
