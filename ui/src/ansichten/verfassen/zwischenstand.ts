// Letters while they are written, by the token of their windows, and what those windows say in the main one.

import { befehle } from "../../befehle";
import { merke } from "../../grund/getipptes";
import { vorhaben } from "../../grund/vorhaben";
import { oeffneFenster } from "../../teile/fenster";
import type { Entwurf } from "../../typen";
import { vorgaenger } from "./bezug";

export const IM_POSTAUSGANG = "Liegt im Postausgang.";

export const briefe = vorhaben<Entwurf>("brief");

/** The letter that already goes on with this draft, by its token. */
async function begonnener({ id }: { id: string }): Promise<[string, Entwurf] | undefined> {
  for (const [token, entwurf] of await briefe.alle()) {
    const da = vorgaenger(entwurf);
    // It gets another id when it is filed, and when the provider has taken it.
    if (da && (da.id === id || (await befehle.message({ id: da.id, konto: da.konto }))?.id === id))
      return [token, entwurf];
  }
  return undefined;
}

/** Leads to the window in which somebody writes on a draft. False when there is none. */
export async function nimmAuf(post: { id: string; subject: string }): Promise<boolean> {
  const da = await begonnener(post).catch(() => undefined);
  if (!da) return false;
  const [token, entwurf] = da;
  // Its window may be closing now. Nobody keeps a letter that is saved, but the next window asks for it.
  const lege = async () => {
    if (!entwurf.beruehrt) await merke(`brief/${token}`, { ...entwurf, seit: Date.now() });
  };
  await lege();
  await oeffneFenster("verfassen", post.subject, { token });
  if (!(await briefe.lies(token))) await lege();
  return true;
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
