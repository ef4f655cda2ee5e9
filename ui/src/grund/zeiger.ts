/**
 * After something was dragged and dropped the window's engine takes the next press for a second button and sends no
 * `pointerdown`: a menu wouldn't close, and an appointment wouldn't follow the mouse. Here it comes all the same.
 */
export function ergaenzeDruck(): void {
  let angesagt = false;
  addEventListener("pointerdown", () => (angesagt = true), true);
  addEventListener(
    "mousedown",
    (e) => {
      const allein = (e.buttons & (e.buttons - 1)) === 0;
      const fehlt = !angesagt && allein && e.isTrusted;
      if (fehlt && !e.target?.dispatchEvent(zeiger("pointerdown", e))) e.preventDefault();
      angesagt = false;
    },
    true,
  );
}

/**
 * Another button that is pressed meanwhile hides that the first one was let go: what was dragged would stay on the mouse
 * and fall where the next click is.
 */
export function ergaenzeLoslassen(): void {
  let gedrueckt = false;
  addEventListener("pointerdown", () => (gedrueckt = true), true);
  for (const art of ["pointerup", "pointercancel"]) addEventListener(art, () => (gedrueckt = false), true);
  addEventListener(
    "pointermove",
    (e) => {
      if (!gedrueckt || e.buttons) return;
      const ziel = e.target as Element;
      ziel.dispatchEvent(zeiger("pointercancel", e));
      if (ziel.hasPointerCapture?.(e.pointerId)) ziel.releasePointerCapture(e.pointerId);
    },
    true,
  );
}

/** The pointer of the mouse is always the first. */
const zeiger = (art: string, e: MouseEvent) =>
  new PointerEvent(art, {
    bubbles: true,
    cancelable: true,
    composed: true,
    pointerId: 1,
    pointerType: "mouse",
    isPrimary: true,
    button: e.button,
    buttons: e.buttons,
    clientX: e.clientX,
    clientY: e.clientY,
    screenX: e.screenX,
    screenY: e.screenY,
    ctrlKey: e.ctrlKey,
    shiftKey: e.shiftKey,
    altKey: e.altKey,
    metaKey: e.metaKey,
  });
