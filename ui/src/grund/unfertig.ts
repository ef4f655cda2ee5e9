import { useState } from "react";

import { liesSeite, merkeSeite, vergissSeite } from "./seitenspeicher";

// What the user has begun to write in a form, until it is saved or given up: neither looking something up elsewhere
// nor a killed program loses it. Only the changed fields are kept, so that the others show what the program knows by
// then.
const angefangen = new Map<string, object>();
const uhren = new Map<string, ReturnType<typeof setTimeout>>();
const platz = (name: string) => `unfertig.${name}`;

export function vergiss(name: string): void {
  clearTimeout(uhren.get(name));
  angefangen.delete(name);
  vergissSeite(platz(name));
}

function merke(name: string, felder: object): void {
  angefangen.set(name, felder);
  // Not with every key: a signature can hold pictures.
  clearTimeout(uhren.get(name));
  uhren.set(
    name,
    setTimeout(() => {
      if (Object.keys(felder).length) merkeSeite(platz(name), felder);
      else vergissSeite(platz(name));
    }, 200),
  );
}

/** Fields of a form that outlive it. `name` says which form it is. */
export function useUnfertig<T extends object>(name: string, anfang: T) {
  const [neu, setNeu] = useState(() => {
    if (!angefangen.has(name)) angefangen.set(name, liesSeite(platz(name), {}));
    return angefangen.get(name) as Partial<T>;
  });
  return {
    wert: { ...anfang, ...neu },
    /** Something waits to be saved. */
    offen: Object.keys(neu).length > 0,
    aendere(felder: Partial<T>): void {
      setNeu(() => {
        const alle = { ...angefangen.get(name), ...felder } as Partial<T>;
        for (const feld of Object.keys(felder) as (keyof T)[])
          if (alle[feld] === anfang[feld]) delete alle[feld];
        merke(name, alle);
        return alle;
      });
    },
    verwirf(): void {
      vergiss(name);
      setNeu({});
    },
  };
}
