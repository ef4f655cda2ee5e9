import { useCallback, useEffect, useRef, useState } from "react";
import { fehlertext } from "../aufruf";
import { ABSTAND, sobaldErreichbar } from "./wiederda";

export interface Geladen<T> {
  /** The newest answer; kept while a new one is on its way and when that fails. */
  wert: T | undefined;
  fehler: string | null;
  laedt: boolean;
  neu(): void;
  /** Changes what is shown at once, before the program has confirmed it. */
  aendere(wie: (alt: T) => T): void;
}

/**
 * Loads when `schluessel` changes. Answers can overtake each other: only the newest load counts.
 * A change of `schluessel` drops the old content, `neu()` keeps it.
 */
export function useLaden<T>(schluessel: string, hole: () => Promise<T>): Geladen<T> {
  const [zustand, setZustand] = useState<{ s: string; wert?: T; fehler: string | null; laedt: boolean }>({
    s: schluessel,
    fehler: null,
    laedt: true,
  });
  const nummer = useRef(0);
  // Without a connection it tries again by itself as soon as there is one, and more rarely if that doesn't help.
  const vergiss = useRef(() => {});
  const versuche = useRef(0);
  const aktuell = useRef(hole);
  aktuell.current = hole;

  const lade = useCallback((s: string) => {
    const meine = ++nummer.current;
    vergiss.current();
    setZustand((z) => (z.s === s ? { ...z, laedt: true } : { s, fehler: null, laedt: true }));
    aktuell.current().then(
      (wert) => {
        if (meine !== nummer.current) return;
        versuche.current = 0;
        setZustand({ s, wert, fehler: null, laedt: false });
      },
      (grund: unknown) => {
        if (meine !== nummer.current) return;
        vergiss.current = sobaldErreichbar(grund, () => lade(s), ABSTAND * 2 ** versuche.current++);
        setZustand((z) => ({ ...z, fehler: fehlertext(grund), laedt: false }));
      },
    );
  }, []);

  useEffect(() => {
    lade(schluessel);
    return () => {
      nummer.current++;
      vergiss.current();
    };
  }, [lade, schluessel]);

  const neu = useCallback(() => lade(schluessel), [lade, schluessel]);
  const aendere = useCallback((wie: (alt: T) => T) => {
    setZustand((z) => (z.wert === undefined ? z : { ...z, wert: wie(z.wert) }));
  }, []);
  const passt = zustand.s === schluessel;
  return {
    wert: passt ? zustand.wert : undefined,
    fehler: passt ? zustand.fehler : null,
    laedt: !passt || zustand.laedt,
    neu,
    aendere,
  };
}
