// Letters while they are written, by the token of their windows, and what those windows say in the main one.

import { befehle } from "../../befehle";
import { vorhaben } from "../../grund/vorhaben";
import type { Entwurf } from "../../typen";
import { vorgaenger } from "./bezug";

export const IM_POSTAUSGANG = "Liegt im Postausgang.";

export const briefe = vorhaben<Entwurf>("brief");

/** A draft that somebody already writes on goes on there. Answers its token. */
export async function nimmAuf({ id }: { id: string }): Promise<string | undefined> {
  for (const [token, entwurf] of await briefe.alle()) {
    const da = vorgaenger(entwurf);
    // It gets another id when it is filed, and when the provider has taken it.
    if (da && (da.id === id || (await befehle.message({ id: da.id, konto: da.konto }))?.id === id))
      return token;
  }
  return undefined;
}

const kanal = () => new BroadcastChannel("qd.verfassen");

/** Shows a sentence in the main window, for a window that closes. */
export function sageImHauptfenster(text: string): void {
  kanal().postMessage(text);
}

export function hoereFenster(sage: (text: string) => void): () => void {
  const k = kanal();
  k.onmessage = (e: MessageEvent<string>) => sage(e.data);
  return () => k.close();
}
