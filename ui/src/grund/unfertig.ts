import { useState } from "react";

// What the user has begun to write in a form, until it is saved or given up: looking something up elsewhere loses
// nothing. Only the changed fields are kept, so that the others show what the program knows by then.
const angefangen = new Map<string, object>();

export function vergiss(name: string): void {
  angefangen.delete(name);
}

/** Fields of a form that outlive it. `name` says which form it is. */
export function useUnfertig<T extends object>(name: string, anfang: T) {
  const [neu, setNeu] = useState(() => (angefangen.get(name) ?? {}) as Partial<T>);
  return {
    wert: { ...anfang, ...neu },
    /** Something waits to be saved. */
    offen: Object.keys(neu).length > 0,
    aendere(felder: Partial<T>): void {
      setNeu(() => {
        const alle = { ...angefangen.get(name), ...felder } as Partial<T>;
        for (const feld of Object.keys(felder) as (keyof T)[])
          if (alle[feld] === anfang[feld]) delete alle[feld];
        angefangen.set(name, alle);
        return alle;
      });
    },
    verwirf(): void {
      vergiss(name);
      setNeu({});
    },
  };
}
