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

/** Nobody says when a mark has reached the server. So long it may stand here as waiting, in milliseconds. */
const NACHFRAGE = 3_000;

let neueste = Promise.resolve();
let uhr: ReturnType<typeof setTimeout>;

/** Once it is done, what is known is at least as new as the call. */
export function ladePostausgang(): Promise<void> {
  const meine: Promise<void> = befehle.postausgang().then(
    (auftraege) => {
      if (meine !== neueste) return neueste;
      postausgang.setze({ auftraege, fehler: null });
      clearTimeout(uhr);
      if (auftraege.some((a) => !a.haengt)) uhr = setTimeout(ladePostausgang, NACHFRAGE);
    },
    (e: unknown) => {
      if (meine !== neueste) return neueste;
      postausgang.setze((p) => ({ ...p, fehler: fehlertext(e) }));
    },
  );
  neueste = meine;
  return meine;
}
