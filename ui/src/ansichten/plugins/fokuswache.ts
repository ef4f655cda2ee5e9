import { istTab } from "../../grund/tasten";
import { weiseAb } from "./gaeste";

// Once the user has clicked into a plugin's page, the browser lets it draw the keyboard to itself at any time. What
// is typed into a field of the program would then land there.

const SEITEN = "iframe[data-tamrek-plugin]";
const FELDER = "input, textarea, select, [contenteditable]";
/** Whoever does it so often within so many milliseconds does it on purpose. */
const GEDULD = { mal: 3, ms: 3000 };

/** Gives the focus back to the field that the user has chosen, unless he goes to the page himself. */
export function bewacheFokus(): () => void {
  let feld: HTMLElement | null = null; // where he types
  let tab = false; // was the last key here
  let zugriffe: number[] = [];

  const hole = () => {
    if (!feld?.isConnected || !document.hasFocus()) return; // otherwise the whole window has lost it
    const dort = document.activeElement;
    const seiten = [...document.querySelectorAll<HTMLIFrameElement>(SEITEN)];
    const eine = seiten.filter((s) => s === dort);
    // Not every browser tells which frame it was, unless the program itself has chosen it.
    const eigener = dort instanceof HTMLIFrameElement && eine.length === 0;
    if (seiten.length === 0 || eigener) return;
    const jetzt = performance.now();
    zugriffe = [...zugriffe.filter((z) => jetzt - z < GEDULD.ms), jetzt];
    if (zugriffe.length >= GEDULD.mal) {
      const fort = (eine.length ? eine : seiten).map((s) => s.dataset.tamrekPlugin ?? "");
      weiseAb(fort, "hat deine Eingaben an sich gezogen");
    }
    window.focus();
    feld.focus({ preventScroll: true });
  };

  const ende = new AbortController();
  const bei = { capture: true, signal: ende.signal };
  document.addEventListener("keydown", (e) => (tab = istTab(e)), bei);
  document.addEventListener(
    "focusin",
    ({ target }) => {
      if (target instanceof HTMLIFrameElement) return;
      feld = target instanceof HTMLElement && target.matches(FELDER) ? target : null;
      tab = false;
    },
    bei,
  );
  addEventListener(
    "blur",
    ({ target }) => {
      // A frame is active while the mouse is pressed in it. The browser gives the focus back only afterwards.
      if (target === window && !tab && !document.querySelector("iframe:active")) setTimeout(hole);
    },
    { signal: ende.signal },
  );
  return () => ende.abort();
}
