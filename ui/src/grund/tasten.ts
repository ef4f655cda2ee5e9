import { useEffect } from "react";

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
      element.focus({ preventScroll: true });
      if (!element.dispatchEvent(new KeyboardEvent(e.type, e))) e.preventDefault();
    };
    addEventListener("keydown", taste, true);
    return () => removeEventListener("keydown", taste, true);
  }, [ziel]);
}

/** True where keys write text, so that they are no shortcuts there. */
export function schreibt(ziel: EventTarget | null): boolean {
  return ziel instanceof HTMLElement && (ziel.isContentEditable || ziel.matches("input, textarea, select"));
}
