import { useEffect, useRef, useState } from "react";
import { fehlertext, ungewiss } from "../aufruf";
import { weg } from "../zustand/weg";
import { meldeFehler } from "./Meldungen";

/**
 * Why the last attempt failed, to be shown where it was made. Whoever has gone on meanwhile hears of it by a message,
 * which begins with `was`. `bleibt` says of a place whether it stays: one that is about to go would show it to nobody.
 */
export function useFehlschlag(bleibt = () => true) {
  const [fehler, setFehler] = useState<string | null>(null);
  const da = useRef(true);
  const hier = useRef(weg.lies());
  useEffect(() => {
    da.current = true;
    return () => void (da.current = false);
  }, []);
  return {
    fehler,
    beginnt(): void {
      hier.current = weg.lies();
      setFehler(null);
    },
    scheitert(e: unknown, was: string): void {
      setFehler(ungewiss(e) ? `${was} ${fehlertext(e)}` : fehlertext(e));
      if (!da.current || !bleibt() || weg.lies() !== hier.current) meldeFehler(e, was);
    },
  };
}
