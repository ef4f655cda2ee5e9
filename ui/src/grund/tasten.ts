import { useEffect, type KeyboardEvent as ReactKeyboardEvent } from "react";
import { befehle } from "../befehle";

/** Gives an element the focus and the key that was pressed elsewhere. */
export function reicheWeiter(e: KeyboardEvent, element: HTMLElement): void {
  element.focus({ preventScroll: true });
  if (!element.dispatchEvent(new KeyboardEvent(e.type, e))) e.preventDefault();
}

/**
 * Keys pressed while nothing has the focus, such as after a click beside everything or on a button that
 * has gone with its message, are meant for the element that `ziel` selects.
 */
export function useHerrenloseTasten(ziel: string): void {
  useEffect(() => {
    const taste = (e: KeyboardEvent) => {
      if (e.target !== document.body || e.key === "Tab" || document.querySelector("dialog[open]")) return;
      const element = document.querySelector<HTMLElement>(ziel);
      if (!element) return;
      e.stopImmediatePropagation();
      reicheWeiter(e, element);
    };
    addEventListener("keydown", taste, true);
    return () => removeEventListener("keydown", taste, true);
  }, [ziel]);
}

const LAENGSTENS = 3000;

/**
 * Until the page has all keys that were pressed before now. The window hands it one after the other, each when it
 * is done with the last, but clicks at once: on a busy machine they overtake. While keys wait, at least one comes
 * with each answer of the program.
 */
export async function alleTastenDa(): Promise<void> {
  let kam = true;
  const taste = () => (kam = true);
  const ende = new AbortController();
  for (const art of ["keydown", "keyup"])
    addEventListener(art, taste, { capture: true, signal: ende.signal });
  for (const anfang = performance.now(); kam && performance.now() - anfang < LAENGSTENS;) {
    kam = false;
    await befehle.fassung().catch(() => undefined);
  }
  ende.abort();
}

/** True where keys write text, so that they are no shortcuts there. */
export function schreibt(ziel: EventTarget | null): boolean {
  return ziel instanceof HTMLElement && (ziel.isContentEditable || ziel.matches("input, textarea, select"));
}

/** Up and down go through everything below this element that carries `data-halt`. */
export function wandere(e: ReactKeyboardEvent<HTMLElement>): void {
  if (e.key !== "ArrowDown" && e.key !== "ArrowUp") return;
  const halte = [...e.currentTarget.querySelectorAll<HTMLElement>("[data-halt]")];
  const hier = halte.indexOf(document.activeElement as HTMLElement);
  if (hier < 0) return;
  e.preventDefault();
  halte[hier + (e.key === "ArrowDown" ? 1 : -1)]?.focus();
}
