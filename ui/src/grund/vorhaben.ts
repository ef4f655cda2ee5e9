// What a user has written and the program doesn't have yet, any number of it and from any window. It lies in the page
// storage until it is saved or given up; what a closed window or a killed program has left, the main window goes on
// with. The one form that a view has open is simpler: `formularplatz`.

import { liesSeite, merkeSeite, vergissSeite } from "./seitenspeicher";

interface Platz<T> {
  stand: T | null;
  /** No other window has it. */
  meiner: boolean;
  gibFrei: () => void;
}

export function vorhaben<T>(art: string) {
  const vor = `vorhaben.${art}.`;
  const plaetze = new Map<string, Platz<T>>();

  /** Takes the place as soon as no other window has it, and keeps it until it is free or this one closes. */
  const belege = (nummer: string, stand: T | null, dann: (platz: Platz<T>) => void) => {
    const platz: Platz<T> = { stand, meiner: false, gibFrei: () => undefined };
    const frei = new Promise<void>((los) => (platz.gibFrei = los));
    plaetze.set(nummer, platz);
    const beginne = () => {
      platz.meiner = true;
      if (plaetze.get(nummer) === platz) dann(platz);
      return frei;
    };
    if (navigator.locks) void navigator.locks.request(`qd.${vor}${nummer}`, beginne);
    else void beginne();
  };

  const vergiss = (nummer: string) => {
    const platz = plaetze.get(nummer);
    if (!platz) return;
    plaetze.delete(nummer);
    if (platz.meiner) vergissSeite(vor + nummer);
    platz.gibFrei();
  };

  return {
    /** `nummer` stays the same for as long as it is the same thing. Null when there is nothing to lose any more. */
    sichere(nummer: string, stand: T | null): void {
      if (!stand) return vergiss(nummer);
      const platz = plaetze.get(nummer);
      if (!platz) return belege(nummer, stand, (p) => merkeSeite(vor + nummer, p.stand));
      platz.stand = stand;
      if (platz.meiner) merkeSeite(vor + nummer, stand);
    },
    /** For the main window: hands over what an earlier run, or a window that closes, has left behind. */
    uebernimm(tu: (stand: T) => void): () => void {
      const warteAuf = (schluessel: string | null) => {
        if (!schluessel?.startsWith(`qd.${vor}`)) return;
        const nummer = schluessel.slice(`qd.${vor}`.length);
        if (plaetze.has(nummer)) return;
        belege(nummer, null, (platz) => {
          platz.stand = liesSeite<T | null>(vor + nummer, null);
          if (platz.stand) tu(platz.stand);
          else vergiss(nummer);
        });
      };
      const hoere = (e: StorageEvent) => e.newValue !== null && warteAuf(e.key);
      addEventListener("storage", hoere);
      Object.keys(localStorage).forEach(warteAuf);
      return () => removeEventListener("storage", hoere);
    },
  };
}
