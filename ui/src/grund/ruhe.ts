import { useEffect, useState } from "react";

/** So long the mouse rests before anything moves away under it, in milliseconds. */
const RUHE = 600;

let bewegt = -RUHE;
if (typeof addEventListener === "function")
  addEventListener("pointermove", (e) => (bewegt = e.timeStamp), { capture: true, passive: true });

/**
 * The value, taken over once the mouse rests. For what comes and goes by itself and moves the rest of the page: whoever
 * is about to click hits what they aimed at.
 */
export function useRuhig<T>(neu: T): T {
  const [wert, setzeWert] = useState(neu);
  useEffect(() => {
    let uhr: ReturnType<typeof setTimeout>;
    const versuche = () => {
      const noch = bewegt + RUHE - performance.now();
      if (noch > 0) uhr = setTimeout(versuche, noch);
      else setzeWert(neu);
    };
    versuche();
    return () => clearTimeout(uhr);
  }, [neu]);
  return wert;
}
