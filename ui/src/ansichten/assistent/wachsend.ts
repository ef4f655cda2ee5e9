import { useEffect, useRef, useState } from "react";

/** In so long a new piece appears completely: about until the next one comes. */
const DAUER = 500;
const SCHRITT = 40;

/** A text that arrives in pieces, written out evenly. */
export function useWachsend(text: string): string {
  // What is there first is shown at once.
  const [laenge, setLaenge] = useState(text.length);
  const ziel = useRef(text);
  // Another text, not the same one with more.
  const weiter = text.startsWith(ziel.current);
  ziel.current = text;
  const gezeigt = weiter ? Math.min(laenge, text.length) : text.length;
  useEffect(() => {
    if (!weiter) setLaenge(text.length);
    if (!weiter || gezeigt >= text.length || matchMedia("(prefers-reduced-motion: reduce)").matches) {
      setLaenge(text.length);
      return;
    }
    const jeSchritt = Math.ceil(((text.length - gezeigt) * SCHRITT) / DAUER);
    const uhr = setInterval(() => {
      setLaenge((l) => {
        if (l + jeSchritt >= text.length) clearInterval(uhr);
        return Math.min(text.length, l + jeSchritt);
      });
    }, SCHRITT);
    return () => clearInterval(uhr);
    // Only a new piece sets a new pace.
  }, [text]);
  return text.slice(0, gezeigt);
}
