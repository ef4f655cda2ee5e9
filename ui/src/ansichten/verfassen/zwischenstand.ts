// Texts that are being written lie in the page storage, so that closing a window loses nothing.

import { befehle } from "../../befehle";
import { liesSeite, merkeSeite, vergissSeite } from "../../grund/seitenspeicher";
import type { Entwurf } from "../../typen";

const VOR = "fensterdraft.";

export const IM_POSTAUSGANG = "Liegt im Postausgang.";

export function liesStand(token: string): Entwurf | null {
  return liesSeite<Entwurf | null>(VOR + token, null);
}

export function merkeStand(token: string, entwurf: Entwurf): void {
  merkeSeite(VOR + token, entwurf);
}

export function vergissStand(token: string): void {
  vergissSeite(VOR + token);
}

const alleTokens = () =>
  Object.keys(localStorage)
    .filter((s) => s.startsWith(`qd.${VOR}`))
    .map((s) => s.slice(`qd.${VOR}`.length));

/** A draft that somebody already writes on goes on there. Answers its token; the main window still waits for it. */
export async function nimmAuf({ id, konto }: { id: string; konto: string }): Promise<string | undefined> {
  for (const token of alleTokens()) {
    const entwurf = liesStand(token);
    if (entwurf?.modus !== "entwurf") continue;
    // It gets another id when it is filed, and when the provider has taken it.
    const heute = entwurf.mailId === id || (await befehle.message({ id: entwurf.mailId, konto }))?.id === id;
    if (!heute) continue;
    if (!entwurf.beruehrt) merkeStand(token, { ...entwurf, seit: Date.now() });
    return token;
  }
  return undefined;
}

type Botschaft = { art: "wer" } | { art: "hier" | "zu"; token: string } | { art: "sage"; text: string };

const kanal = () => new BroadcastChannel("qd.verfassen");

/** Shows a sentence in the main window, for a window that closes. */
export function sageImHauptfenster(text: string): void {
  kanal().postMessage({ art: "sage", text } satisfies Botschaft);
}

/** Tells the main window that this text has a window, and when it no longer has one. */
export function haltePlatz(token: string, nochDa: () => boolean): () => void {
  const k = kanal();
  const sende = (b: Botschaft) => k.postMessage(b);
  k.onmessage = (e: MessageEvent<Botschaft>) => {
    if (e.data.art === "wer") sende({ art: "hier", token });
  };
  // The main window may have looked for it while this one was still loading.
  sende({ art: "hier", token });
  const geht = () => nochDa() && sende({ art: "zu", token });
  addEventListener("pagehide", geht);
  return () => {
    removeEventListener("pagehide", geht);
    k.close();
  };
}

const ANTWORTZEIT = 700;

/** A window that was only just asked for cannot answer yet. */
const OEFFNUNGSZEIT = 60_000;

/**
 * For the main window: reports the texts that no window holds, at the start and after a
 * window was closed, and passes on what closing windows say.
 */
export function findeVerwaiste(
  melde: (verwaist: { token: string; entwurf: Entwurf }[]) => void,
  sage: (text: string) => void,
): () => void {
  const k = kanal();
  let offen = new Set<string>();
  let uhr: ReturnType<typeof setTimeout>;
  let gemeldet: Parameters<typeof melde>[0] = [];
  const sageVerwaiste = (neu: typeof gemeldet) => melde((gemeldet = neu));
  const suche = () => {
    clearTimeout(uhr);
    offen = new Set();
    k.postMessage({ art: "wer" } satisfies Botschaft);
    uhr = setTimeout(() => {
      const alle = alleTokens().filter((token) => !offen.has(token));
      sageVerwaiste(
        alle.flatMap((token) => {
          const entwurf = liesStand(token);
          if (entwurf?.beruehrt || (entwurf && token.startsWith("mcp-"))) return [{ token, entwurf }];
          if (Date.now() - (entwurf?.seit ?? 0) > OEFFNUNGSZEIT) vergissStand(token);
          return [];
        }),
      );
    }, ANTWORTZEIT);
  };
  k.onmessage = (e: MessageEvent<Botschaft>) => {
    if (e.data.art === "hier") {
      const { token } = e.data;
      offen.add(token);
      if (gemeldet.some((v) => v.token === token)) sageVerwaiste(gemeldet.filter((v) => v.token !== token));
    } else if (e.data.art === "sage") sage(e.data.text);
    // A window that only loads again answers by then.
    else if (e.data.art === "zu") uhr = setTimeout(suche, ANTWORTZEIT);
  };
  suche();
  return () => {
    clearTimeout(uhr);
    k.close();
  };
}
