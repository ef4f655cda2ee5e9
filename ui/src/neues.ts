// What happens in the program reaches the page through one call that waits until there is news.

import { sende } from "./aufruf";

export type Neuigkeit =
  | "bestand"
  | "hinweise"
  | "abgleich"
  | "erinnerungen"
  | "mitarbeiter"
  | "rueckfragen"
  | "plugins"
  | "dokumente";

type Hoerer = () => void;
const hoerer = new Map<Neuigkeit, Set<Hoerer>>();

const PAUSE = 100;
const NACH_FEHLER = 2000;
const pause = (ms: number) => new Promise((weiter) => setTimeout(weiter, ms));

let lauscht = false;

async function lausche(): Promise<void> {
  let gesehen: Record<string, number> | null = null;
  for (;;) {
    try {
      const neu = (await (await sende("neues", gesehen ?? {})).json()) as Record<string, number> | null;
      if (!neu) return; // Another page stands in this window now.
      for (const [was, alle] of hoerer)
        if (gesehen && neu[was] !== gesehen[was]) for (const h of [...alle]) h();
      gesehen = neu;
      await pause(PAUSE);
    } catch {
      await pause(NACH_FEHLER);
    }
  }
}

/** Calls whenever there is news of this kind. Whoever loads something calls this first, so that nothing is missed. */
export function beiNeuem(was: Neuigkeit, tu: Hoerer): () => void {
  const alle = hoerer.get(was) ?? new Set();
  hoerer.set(was, alle.add(tu));
  if (!lauscht) {
    lauscht = true;
    void lausche();
  }
  return () => alle.delete(tu);
}

/** For questions that are not to overlap: asks again when something came meanwhile, and after a failure. */
export function einzeln(frage: () => Promise<unknown>): () => void {
  let laeuft = false;
  let nochmal = false;
  return async function tu(): Promise<void> {
    nochmal = laeuft;
    if (laeuft) return;
    laeuft = true;
    const gelungen = await frage().then(
      () => true,
      () => pause(NACH_FEHLER).then(() => false),
    );
    laeuft = false;
    if (nochmal || !gelungen) void tu();
  };
}
