import { useEffect } from "react";
import { speicher, useSpeicher } from "../../grund/speicher";

const MINUTE = 60_000;
const jetzt = speicher(Date.now());

/** The present, to the minute. */
export function useJetzt(): number {
  useEffect(() => {
    const weiter = () => jetzt.setze(Date.now());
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
