// A yes needs an eye and a hand. What somebody else has prepared (the assistant, a plugin, another program) can come,
// or move, to the very place where the user is about to press, and whoever made it may choose that moment. So a button
// that says yes to it acts only when its question has stood still for a while: in sight, in the window in which the
// user works, and for keys also under the focus. The mouse is led by the eye, but keys go wherever the focus is.

import { useEffect, useRef, useState, type KeyboardEvent, type MouseEvent, type PointerEvent } from "react";

const RUHE = 800;
const TAKT = 100;

/** Where it stands, unless something covers it, or the keyboard is in another window. */
function platz(e: Element | null): DOMRect | null {
  if (!e || !document.hasFocus()) return null;
  const r = e.getBoundingClientRect();
  return e.contains(document.elementFromPoint(r.x + r.width / 2, r.y + r.height / 2)) ? r : null;
}

/** What has been part of both places. Null when that is too little to speak of the same place. */
function gemeinsam(a: DOMRect, b: DOMRect): DOMRect | null {
  const [links, oben] = [Math.max(a.left, b.left), Math.max(a.top, b.top)];
  const [breite, hoehe] = [Math.min(a.right, b.right) - links, Math.min(a.bottom, b.bottom) - oben];
  return breite > b.width / 2 && hoehe > b.height / 2 ? new DOMRect(links, oben, breite, hoehe) : null;
}

/** Since when something stands in one place, as far as somebody looks often enough. */
class Stillstand {
  private ort: DOMRect | null = null;
  private seit = Infinity;

  sieh(hier: DOMRect | null): void {
    const noch = hier && this.ort && gemeinsam(this.ort, hier);
    // Only the second look counts: what came first may have waited for a busy page to be painted.
    if (!noch) this.seit = Infinity;
    else if (this.seit === Infinity) this.seit = performance.now();
    this.ort = noch || hier;
  }
  reicht(um: number, stelle?: { x: number; y: number }): boolean {
    const { ort } = this;
    if (!ort || um - this.seit < RUHE) return false;
    const { x, y } = stelle ?? ort;
    return x >= ort.left && x <= ort.right && y >= ort.top && y <= ort.bottom;
  }
}

export interface Jawort<E extends HTMLElement> {
  /** For a mouse that presses now. */
  bereit: boolean;
  /** Belongs to the button. The whole question, in which the focus may wander, is a dialogue or carries `data-frage`. */
  knopf: {
    ref: (e: E | null) => void;
    "aria-disabled": boolean | undefined;
    onPointerDown: (e: PointerEvent) => void;
    onKeyDown: (e: KeyboardEvent) => void;
    onClick: (e: MouseEvent<E>) => unknown;
  };
}

/** The one way to a button that says yes to what somebody else has prepared. */
export function useJawort<E extends HTMLElement = HTMLButtonElement>(
  tu: (e: MouseEvent<E>) => unknown,
): Jawort<E> {
  const element = useRef<E>(null);
  const [bereit, setBereit] = useState(false);
  const stand = useRef({ ort: new Stillstand(), fokus: new Stillstand() });
  /** Whether the press counts that its click belongs to. */
  const gedrueckt = useRef<boolean>(null);

  const sieh = () => {
    const hier = platz(element.current);
    const frage = element.current?.closest("[data-frage], dialog") ?? element.current;
    stand.current.ort.sieh(hier);
    stand.current.fokus.sieh(frage?.contains(document.activeElement) ? hier : null);
  };
  const beginneNeu = () => {
    stand.current = { ort: new Stillstand(), fokus: new Stillstand() };
    setBereit(false);
  };
  useEffect(() => {
    const uhr = setInterval(() => {
      sieh();
      setBereit(stand.current.ort.reicht(performance.now()));
    }, TAKT);
    return () => {
      clearInterval(uhr);
      beginneNeu();
    };
  }, []);

  /** A press without a place is one of a key. */
  const gilt = (um: number, stelle?: { x: number; y: number }): boolean => {
    sieh();
    const { ort, fokus } = stand.current;
    const ja = stelle ? ort.reicht(um, stelle) : fokus.reicht(um);
    // Whoever presses again and again means something else.
    if (!ja) beginneNeu();
    return ja;
  };
  const druck = (e: MouseEvent) => gilt(e.nativeEvent.timeStamp, { x: e.clientX, y: e.clientY });
  return {
    bereit,
    knopf: {
      ref: (e) => void (element.current = e),
      "aria-disabled": !bereit || undefined,
      onPointerDown: (e) => void (gedrueckt.current = druck(e)),
      onKeyDown: (e) => {
        if (e.key === "Enter" || e.key === " ")
          gedrueckt.current = !e.repeat && gilt(e.nativeEvent.timeStamp);
      },
      onClick: (e) => {
        // A screen reader presses without mouse or key.
        const galt = gedrueckt.current ?? stand.current.ort.reicht(e.nativeEvent.timeStamp);
        gedrueckt.current = null;
        return galt ? tu(e) : undefined;
      },
    },
  };
}
