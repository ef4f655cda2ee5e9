// The window hands a busy page its keys one after the other, but clicks at once. Keys that were pressed before a
// click and come after it still belong where the user wrote them: in the next view they would be its shortcuts.

import { schreibt } from "./tasten";

interface Klick {
  zeit: number;
  /** Where the user wrote until then, and the place in it. */
  feld: HTMLElement | null;
  stelle: Range | null;
}

const VIELE = 8;

function stelleIn(feld: HTMLElement | null): Range | null {
  const auswahl = getSelection();
  // Other fields keep theirs.
  if (!feld?.isContentEditable || !auswahl?.rangeCount) return null;
  const stelle = auswahl.getRangeAt(0);
  return feld.contains(stelle.startContainer) ? stelle.cloneRange() : null;
}

function gehZurueck({ feld, stelle }: Klick): void {
  feld?.focus({ preventScroll: true });
  if (!stelle || document.activeElement !== feld) return;
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(stelle);
}

export function haltReihenfolge(): void {
  let klicks: Klick[] = [];
  const geklickt = (e: Event) => {
    const feld = schreibt(document.activeElement) ? (document.activeElement as HTMLElement) : null;
    klicks = [...klicks.slice(-VIELE), { zeit: e.timeStamp, feld, stelle: stelleIn(feld) }];
  };
  const getippt = (e: Event) => {
    const klick = klicks.find((k) => k.zeit > e.timeStamp);
    if (!klick?.feld || klick.feld === document.activeElement) return;
    const danach = document.activeElement;
    gehZurueck(klick);
    if (document.activeElement !== klick.feld) {
      // It has gone with its view.
      e.preventDefault();
      e.stopImmediatePropagation();
      return;
    }
    // The key has written by then.
    setTimeout(() => {
      if (document.activeElement !== klick.feld) return;
      klick.stelle = stelleIn(klick.feld);
      if (danach instanceof HTMLElement && danach !== document.body) danach.focus({ preventScroll: true });
      else klick.feld?.blur();
    });
  };
  addEventListener("pointerdown", geklickt, true);
  addEventListener("keydown", getippt, true);
}
