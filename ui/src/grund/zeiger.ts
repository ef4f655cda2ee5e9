import type { DragEvent } from "react";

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

/**
 * Where nothing takes what is dragged, the window's engine doesn't say that it was let go. A text would still hold it as
 * being moved away, and lose it to whatever is dropped there next.
 */
export function ergaenzeZugende(): void {
  let gezogen: EventTarget | null = null;
  let unterwegs = false; // a last move of the pointer comes after the start
  addEventListener(
    "dragstart",
    (e) => ([gezogen, unterwegs] = [e.defaultPrevented ? null : e.target, false]),
  );
  addEventListener("dragenter", () => (unterwegs = true), true);
  addEventListener("dragend", () => (gezogen = null), true);
  const ende = () => unterwegs && gezogen?.dispatchEvent(new DragEvent("dragend", { bubbles: true }));
  addEventListener("pointermove", ende, true);
}

/**
 * Whoever presses something leaves the field before it. What closes or opens there moves the rest, and the mouse is let go
 * over something else, though the hand was still: that was a click all the same.
 */
export function ergaenzeKlick(): void {
  let gedrueckt: { knopf: Element; ort: DOMRect; x: number; y: number } | null = null;
  addEventListener(
    "mousedown",
    (e) => {
      const knopf = knopfUm(e.target as Element);
      gedrueckt = e.button ? null : { knopf, ort: knopf.getBoundingClientRect(), x: e.clientX, y: e.clientY };
    },
    true,
  );
  addEventListener(
    "mouseup",
    (e) => {
      const da = gedrueckt;
      gedrueckt = null;
      if (!da?.knopf.isConnected || Math.hypot(e.clientX - da.x, e.clientY - da.y) > ZITTERN) return;
      const { top, left } = da.knopf.getBoundingClientRect();
      if ((top === da.ort.top && left === da.ort.left) || da.knopf.contains(unter(e))) return;
      da.knopf.dispatchEvent(zeiger("click", e, 1));
      schluckeKlick(); // the engine's own, for whatever holds both
    },
    true,
  );
}

/** What a press on this is about. */
export const knopfUm = (ziel: Element): Element => ziel.closest("button, a[href], label") ?? ziel;

/** No hand is quite still. */
export const ZITTERN = 6;

/** What lies under the mouse, whoever holds it. */
export const unter = (e: Pick<MouseEvent, "clientX" | "clientY">): Element | null =>
  document.elementFromPoint(e.clientX, e.clientY);

/** The click that follows a drag opens nothing. */
export function schluckeKlick(): void {
  const schlucke = (k: MouseEvent) => k.stopPropagation();
  addEventListener("click", schlucke, { capture: true, once: true });
  setTimeout(() => removeEventListener("click", schlucke, true));
}

/**
 * Follows the mouse with what was taken at `dragstart`, in place of the window's engine: that takes a hand which still
 * moves while it clicks for one that drags, and no click comes. Whoever lets go where they pressed has clicked.
 * `ende` hears where it was let go, null for a click and for Esc. Returns how to stop.
 */
export function verfolge(
  start: DragEvent,
  bewegt: (e: PointerEvent) => void,
  ende?: (wo: PointerEvent | null) => void,
): () => void {
  start.preventDefault();
  const griff = start.currentTarget;
  const gedrueckt = unter(start);
  // Otherwise a message's text would keep what happens above it to itself.
  griff.setPointerCapture(MAUS);
  const schluss = new AbortController();
  const hoere = <A extends keyof WindowEventMap>(art: A, tu: (e: WindowEventMap[A]) => void) =>
    addEventListener(art, tu, { capture: true, signal: schluss.signal });
  const fertig = (wo: PointerEvent | null) => {
    schluss.abort();
    ende?.(wo);
  };
  hoere("pointermove", bewegt);
  hoere("pointerup", (e) => {
    const geklickt = griff.contains(unter(e));
    fertig(geklickt ? null : e);
    if (geklickt) (griff.contains(gedrueckt) ? gedrueckt! : griff).dispatchEvent(zeiger("click", e, 1));
    schluckeKlick(); // a browser's own, for what has held the mouse
  });
  hoere("pointercancel", () => fertig(null));
  hoere("keydown", (e) => {
    e.preventDefault();
    e.stopImmediatePropagation();
    if (e.key === "Escape") fertig(null);
  });
  return () => schluss.abort();
}

/** The pointer of the mouse is always the first. */
const MAUS = 1;
const zeiger = (art: string, e: MouseEvent, detail = 0) =>
  new PointerEvent(art, {
    bubbles: true,
    cancelable: true,
    composed: true,
    detail,
    pointerId: MAUS,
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
