import { useEffect } from "react";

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

/** True where keys write text, so that they are no shortcuts there. */
export function schreibt(ziel: EventTarget | null): boolean {
  return ziel instanceof HTMLElement && (ziel.isContentEditable || ziel.matches("input, textarea, select"));
}
