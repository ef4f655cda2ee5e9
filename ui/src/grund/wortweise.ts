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

/** Selects up to the end of the word, but nothing of another paragraph unless it stands at the edge of its own. */
function waehleWort(feld: Element, richtung: string): void {
  const wahl = getSelection()!;
  const weite = (schritt: Schritt) => {
    const zurueck = lasseEnde(feld);
    wahl.modify("extend", richtung, schritt);
    const { length } = wahl.toString();
    zurueck();
    return length;
  };
  const rest = weite("paragraphboundary");
  wahl.modify("extend", richtung, !rest ? "character" : weite("word") > rest ? "paragraphboundary" : "word");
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
      if (!richtung || !feld) return;
      e.preventDefault();
      e.stopImmediatePropagation();
      waehleWort(feld, richtung);
      document.execCommand("delete");
    },
    true,
  );
  addEventListener(
    "keydown",
    (e) => {
      const richtung = e.ctrlKey && e.shiftKey && !e.altKey && !e.metaKey && WAEHLEN[e.key];
      const feld = textUm(e);
      if (!richtung || !feld) return;
      e.preventDefault();
      waehleWort(feld, richtung);
    },
    true,
  );
}
