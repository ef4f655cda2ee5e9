// Documents are read beside the window: the text of a long one takes seconds to come apart.

import { invoke } from "../../aufruf";
import { entpackt, istGepackt } from "../../grund/gepackt";
import type { Argumente } from "../../typen";
import type { Dokumentansicht } from "../../typenDienste";
import Leser from "./leser?worker";
import { alsAnsicht, listen, type Ansicht, type Listenteil } from "./zerlegen";

/** What the reader says: the document without its long lists, parts of the list with a number, and the end. */
export type Meldung = { ansicht: Ansicht } | { liste: number; teil: Listenteil[] } | "fertig" | "gescheitert";

/** In packed bytes. What is shorter is read before the reader has started. */
const LANG = 100_000;

async function liesNebenher(antwort: Response): Promise<unknown> {
  if (!antwort.ok) return antwort.json();
  const inhalt = await antwort.arrayBuffer();
  const gepackt = istGepackt(antwort);
  if (!gepackt || inhalt.byteLength < LANG) {
    const ganz = gepackt ? entpackt(new Blob([inhalt])) : new Response(inhalt);
    return alsAnsicht((await ganz.json()) as Dokumentansicht);
  }
  const leser = new Leser();
  try {
    return await new Promise<Ansicht>((fertig, gescheitert) => {
      let ansicht: Ansicht;
      leser.onerror = gescheitert;
      leser.onmessage = ({ data }: MessageEvent<Meldung>) => {
        if (data === "gescheitert") gescheitert(new Error("unreadable answer"));
        else if (data === "fertig") fertig(ansicht);
        else if ("ansicht" in data) ansicht = data.ansicht;
        else listen(ansicht)[data.liste]!.push(...data.teil);
      };
      leser.postMessage(inhalt, [inhalt]);
    });
  } finally {
    leser.terminate();
  }
}

type Lesebefehl = "anhang_ansehen" | "anlage_ansehen" | "datei_ansehen" | "dokument_lesen";

export const lies = <Name extends Lesebefehl>(name: Name, args: Argumente<Name>) =>
  invoke(name, args, undefined, liesNebenher) as Promise<Ansicht>;
