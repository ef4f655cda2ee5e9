import type { MouseEvent } from "react";
import "./Daneben.css";

/** Whoever points at a text goes on there: what is typed next would replace what is marked elsewhere. */
function gibCursor(e: MouseEvent<HTMLElement>): void {
  e.currentTarget.style.display = "none";
  const ziel = document.elementFromPoint(e.clientX, e.clientY);
  const feld = ziel?.closest<HTMLElement>("input, textarea, [contenteditable=true]");
  if (!feld) return;
  feld.focus({ preventScroll: true });
  const stelle = feld.isContentEditable && document.caretRangeFromPoint(e.clientX, e.clientY);
  if (stelle) getSelection()!.collapse(stelle.startContainer, stelle.startOffset);
}

/**
 * Lies over the whole window, below a menu or the like that follows it: the click beside that closes it, and does
 * nothing else but to put the cursor into a text.
 */
export function Daneben({ onSchliessen }: { onSchliessen: () => void }) {
  return (
    <div
      className="qd-daneben"
      // What is open has the focus until it closes, and gives it back then.
      onMouseDown={(e) => e.preventDefault()}
      onClick={(e) => {
        gibCursor(e);
        onSchliessen();
      }}
      onContextMenu={(e) => {
        e.preventDefault();
        onSchliessen();
      }}
    />
  );
}
