import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import type { Ausgangsauftrag } from "../../typen";

interface Postausgang {
  /** Undefined until the first answer. */
  auftraege?: readonly Ausgangsauftrag[];
  fehler: string | null;
}

export const postausgang = speicher<Postausgang>({ fehler: null });

let neueste = Promise.resolve();

/** Once it is done, what is known is at least as new as the call. */
export function ladePostausgang(): Promise<void> {
  const meine: Promise<void> = befehle.postausgang().then(
    (auftraege) => {
      if (meine !== neueste) return neueste;
      postausgang.setze({ auftraege, fehler: null });
    },
    (e: unknown) => {
      if (meine !== neueste) return neueste;
      postausgang.setze((p) => ({ ...p, fehler: fehlertext(e) }));
    },
  );
  neueste = meine;
  return meine;
}
