// The page storage, shared by all windows. Reading survives missing and broken values.

export function liesSeite<T>(schluessel: string, sonst: T): T {
  try {
    const text = localStorage.getItem(`qd.${schluessel}`);
    return text === null ? sonst : (JSON.parse(text) as T);
  } catch {
    return sonst;
  }
}

/** False when the storage refuses the value, mostly for its size. */
export function merkeSeite(schluessel: string, wert: unknown): boolean {
  try {
    localStorage.setItem(`qd.${schluessel}`, JSON.stringify(wert));
    return true;
  } catch {
    return false;
  }
}

export function vergissSeite(schluessel: string): void {
  localStorage.removeItem(`qd.${schluessel}`);
}
