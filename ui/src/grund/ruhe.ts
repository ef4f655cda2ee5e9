import { useEffect, useState } from "react";

/** So long the mouse rests before anything moves away under it, in milliseconds. */
const RUHE = 600;
/** A hand that never rests doesn't hold back news for good. */
const HOECHSTENS = 5_000;

let bewegt = -RUHE;
if (typeof addEventListener === "function")
  for (const art of ["pointermove", "pointerdown", "pointerup", "dragover"] as const)
    addEventListener(art, (e) => (bewegt = e.timeStamp), { capture: true, passive: true });

/** Calls `tu` once the mouse rests, at once when it does. The function given back calls it off. */
function sobaldRuhig(tu: () => void): () => void {
  const spaetestens = performance.now() + HOECHSTENS;
  let uhr: ReturnType<typeof setTimeout>;
  const versuche = () => {
    const noch = Math.min(bewegt + RUHE, spaetestens) - performance.now();
    if (noch > 0) uhr = setTimeout(versuche, noch);
    else tu();
  };
  versuche();
  return () => clearTimeout(uhr);
}

/** For what comes by itself and moves the rest of the page: whoever is about to click hits what they aimed at. */
export const mausruhe = () => new Promise<void>((ruht) => void sobaldRuhig(ruht));

/** The value, taken over once the mouse rests, for the same reason. */
export function useRuhig<T>(neu: T): T {
  const [wert, setzeWert] = useState(neu);
  useEffect(() => sobaldRuhig(() => setzeWert(neu)), [neu]);
  return wert;
}
