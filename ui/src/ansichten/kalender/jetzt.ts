import { useEffect } from "react";
import { speicher, useSpeicher } from "../../grund/speicher";

const MINUTE = 60_000;
/** Whoever looks twice within a minute sees the same, and nothing is drawn anew. */
const dieseMinute = () => Date.now() - (Date.now() % MINUTE);
const jetzt = speicher(dieseMinute());

/** The present, to the minute. */
export function useJetzt(): number {
  useEffect(() => {
    const weiter = () => jetzt.setze(dieseMinute());
    weiter();
    let uhr: ReturnType<typeof setTimeout>;
    const plane = () => {
      uhr = setTimeout(
        () => {
          weiter();
          plane();
        },
        MINUTE - (Date.now() % MINUTE) + 20,
      );
    };
    plane();
    // Clocks stand still while the computer sleeps.
    document.addEventListener("visibilitychange", weiter);
    return () => {
      clearTimeout(uhr);
      document.removeEventListener("visibilitychange", weiter);
    };
  }, []);
  return useSpeicher(jetzt);
}
