import { useSyncExternalStore } from "react";

/** A value that lives outside the components that show it. */
export interface Speicher<T> {
  lies(): T;
  setze(neu: T | ((alt: T) => T)): void;
  horche(hoerer: () => void): () => void;
}

export function speicher<T>(anfang: T): Speicher<T> {
  let wert = anfang;
  const hoerer = new Set<() => void>();
  return {
    lies: () => wert,
    setze(neu) {
      const naechster = typeof neu === "function" ? (neu as (alt: T) => T)(wert) : neu;
      if (Object.is(naechster, wert)) return;
      wert = naechster;
      for (const h of [...hoerer]) h();
    },
    horche(h) {
      hoerer.add(h);
      return () => hoerer.delete(h);
    },
  };
}

/** The value, or the part of it that the component needs. The part must be a stable reference. */
export function useSpeicher<T>(s: Speicher<T>): T;
export function useSpeicher<T, U>(s: Speicher<T>, teil: (wert: T) => U): U;
export function useSpeicher<T, U>(s: Speicher<T>, teil?: (wert: T) => U): T | U {
  return useSyncExternalStore(s.horche, () => (teil ? teil(s.lies()) : s.lies()));
}

/** Works something out once for each value that never changes, however often it is asked for. */
export function einmal<O extends object, T>(rechne: (o: O) => T): (o: O) => T {
  const bekannt = new WeakMap<O, T>();
  return (o) => {
    if (!bekannt.has(o)) bekannt.set(o, rechne(o));
    return bekannt.get(o)!;
  };
}

/** Whether two values from JSON say the same. To write them as text again takes long when there are pictures in them. */
function gleich(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || !a || !b || Array.isArray(a) !== Array.isArray(b))
    return false;
  const [hier, dort] = [a, b] as Record<string, unknown>[];
  const namen = Object.keys(a);
  return namen.length === Object.keys(b).length && namen.every((n) => n in b && gleich(hier![n], dort![n]));
}

/** The old value where the new one says the same, so that nothing is drawn anew for it. */
export function behalte<T>(alt: T | undefined, neu: T): T {
  return alt !== undefined && gleich(alt, neu) ? alt : neu;
}
