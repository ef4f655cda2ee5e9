// What can be under way several times and in any window: letters, appointments, tasks. The window that has one holds
// its lock; what a closed window or a killed program leaves behind, the main window takes over.

import type { Klage } from "../../programm";
import { beiNeuem } from "../neues";
import { alle, begonnene, liesEines, merke, merkeBald } from "./getipptes";

interface Botschaft<T> {
  nummer: string;
  /** The window has it, and does not only want it. Whoever waits for it then comes after that window. */
  hier: boolean;
  stand?: T;
}

export function vorhaben<T>(art: string) {
  const name = (nummer: string) => `${art}/${nummer}`;
  const kanal = new BroadcastChannel(`qd.${art}`);
  /** What this window has, and how to let go of it. */
  const meine = new Map<string, () => void>();
  /** What it says in this window. */
  const hiesige = new Map<string, () => T>();

  /** Takes it as soon as no other window has it, and keeps it until it is let go or this window closes. */
  const belege = (nummer: string, dann?: () => void) => {
    let gibFrei = () => {};
    const frei = new Promise<void>((los) => (gibFrei = los));
    meine.set(nummer, gibFrei);
    const beginne = () => {
      if (meine.get(nummer) === gibFrei) dann?.();
      return frei;
    };
    if (navigator.locks) void navigator.locks.request(`qd.${name(nummer)}`, beginne);
    else void beginne();
  };
  const lass = (nummer: string) => {
    meine.get(nummer)?.();
    meine.delete(nummer);
  };
  const nimm = (nummer: string) => {
    if (meine.has(nummer)) return;
    const sage = (hier: boolean) => kanal.postMessage({ nummer, hier } satisfies Botschaft<T>);
    belege(nummer, () => sage(true));
    sage(false);
  };
  // What a closing window tells the program may come too late or never: the main window says it once more.
  addEventListener("beforeunload", () => {
    for (const [nummer, stand] of hiesige)
      kanal.postMessage({ nummer, hier: true, stand: stand() } satisfies Botschaft<T>);
  });

  return {
    /** This window works on it from now on. `nummer` stays the same for as long as it is the same thing. */
    nimm,
    /** Another window may go on with it. */
    lass,
    lies: (nummer: string) => liesEines<T>(name(nummer)),
    alle: () => alle<T>(art),
    /** Keeps it at once. Null when there is nothing to lose any more. */
    async sichere(nummer: string, stand: T | null): Promise<void> {
      if (stand) {
        nimm(nummer);
        hiesige.set(nummer, () => stand);
      } else hiesige.delete(nummer);
      await merke(name(nummer), stand);
      // Somebody may have typed in it meanwhile.
      if (!hiesige.has(nummer)) lass(nummer);
    },
    /** The same for every key. */
    sichereBald(nummer: string, stand: () => T): void {
      nimm(nummer);
      hiesige.set(nummer, stand);
      merkeBald(name(nummer), stand);
    },
    /**
     * For the main window: hands over what an earlier run, or a window that closes, has left behind. `doch`: another
     * window goes on with it after all.
     */
    uebernimm(
      tu: (stand: T, nummer: string, klage: Klage | null) => void,
      doch?: (nummer: string) => void,
    ): () => void {
      const warteAuf = (nummer: string) =>
        belege(nummer, () => {
          void begonnene<T>(art).then((da) => {
            const hier = da.get(nummer);
            if (hier) tu(hier.stand, nummer, hier.klage);
            else lass(nummer);
          });
        });
      const hoere = ({ data: { nummer, hier, stand } }: MessageEvent<Botschaft<T>>) => {
        if (stand) void merke(name(nummer), stand);
        lass(nummer);
        doch?.(nummer);
        if (hier) warteAuf(nummer);
      };
      kanal.addEventListener("message", hoere);
      const sieh = async () => {
        for (const nummer of (await alle<T>(art)).keys()) if (!meine.has(nummer)) warteAuf(nummer);
      };
      void sieh();
      // What a window had saved before it closed may be refused.
      const ende = beiNeuem("hinweise", () => void sieh());
      return () => {
        kanal.removeEventListener("message", hoere);
        ende();
      };
    },
  };
}
