// Ctrl with a key that deletes or selects goes by word. Beside a bracket or a full stop the window's engine takes a word
// of the next line instead. Here it stops where the paragraph ends, and from there takes what ends it.

type Schritt = "word" | "paragraphboundary" | "character";

/** Keeps only the moving end of the selection. What it returns selects the rest again. */
function lasseEnde(feld: Element): () => void {
  if (feld instanceof HTMLTextAreaElement) {
    const { selectionStart: von, selectionEnd: bis, selectionDirection: wohin } = feld;
    const ende = wohin === "backward" ? von : bis;
    feld.setSelectionRange(ende, ende);
    return () => feld.setSelectionRange(von, bis, wohin);
  }
  const wahl = getSelection()!;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = wahl;
  wahl.collapse(focusNode, focusOffset);
  return () => wahl.setBaseAndExtent(anchorNode!, anchorOffset, focusNode!, focusOffset);
}

/** So many letters such a step takes in. */
function weite(feld: Element, richtung: string, schritt: Schritt): number {
  const wahl = getSelection()!;
  const zurueck = lasseEnde(feld);
  wahl.modify("extend", richtung, schritt);
  const { length } = wahl.toString();
  zurueck();
  return length;
}

/** Null where the engine does it right. */
function andererSchritt(feld: Element, richtung: string): Schritt | null {
  const rest = weite(feld, richtung, "paragraphboundary");
  if (!rest) return "character";
  return weite(feld, richtung, "word") > rest ? "paragraphboundary" : null;
}

const LOESCHEN: Record<string, string> = { deleteWordBackward: "backward", deleteWordForward: "forward" };
const WAEHLEN: Record<string, string> = { ArrowLeft: "left", ArrowRight: "right" };

/** Where text has several lines. */
const textUm = ({ target }: Event) =>
  target instanceof HTMLElement && (target.isContentEditable || target.matches("textarea")) ? target : null;

export function hueteZeilen(): void {
  addEventListener(
    "beforeinput",
    (e) => {
      const richtung = LOESCHEN[e.inputType];
      const feld = textUm(e);
      const schritt = richtung && feld && andererSchritt(feld, richtung);
      if (!schritt) return;
      e.preventDefault();
      e.stopImmediatePropagation();
      // Not as a selection: whoever takes it back and writes on would replace it.
      const loesche = () => document.execCommand(richtung === "backward" ? "delete" : "forwardDelete");
      if (schritt === "character") return void loesche();
      for (let rest = Infinity, noch; (noch = weite(feld, richtung, schritt)) && noch < rest; rest = noch)
        loesche();
    },
    true,
  );
  addEventListener(
    "keydown",
    (e) => {
      const richtung = e.ctrlKey && e.shiftKey && !e.altKey && !e.metaKey && WAEHLEN[e.key];
      const feld = textUm(e);
      const schritt = richtung && feld && andererSchritt(feld, richtung);
      if (!schritt) return;
      e.preventDefault();
      getSelection()!.modify("extend", richtung, schritt);
    },
    true,
  );
}
