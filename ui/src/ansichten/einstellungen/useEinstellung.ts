import { useLaden } from "../../grund/laden";
import { meldeFehler } from "../../teile/Meldungen";

/**
 * A setting that is saved as soon as it changes. A refusal takes the change back.
 * `wert` is undefined until it is known: the control stays off until then.
 */
export function useEinstellung<T>(
  schluessel: string,
  hole: () => Promise<T>,
  setze: (wert: T) => Promise<unknown>,
): { wert: T | undefined; fehler: string | null; aendere: (wert: T) => void } {
  const { wert, fehler, aendere, neu } = useLaden(schluessel, hole);
  return {
    wert,
    fehler,
    aendere: (neuer) => {
      aendere(() => neuer);
      setze(neuer).catch((e: unknown) => {
        meldeFehler(e);
        neu();
      });
    },
  };
}
