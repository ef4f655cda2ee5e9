import { speicher } from "../grund/speicher";

export interface Hinweistat {
  text: string;
  tu: () => unknown;
}

export interface Hinweis {
  /** Where it comes from: each source has one notice at a time. */
  quelle: string;
  text: string;
  taten: readonly Hinweistat[];
  /** Closed by the user; the same text stays away until it changes. */
  zu: boolean;
}

/** The notices below the top bar of the main window. */
export const hinweise = speicher<readonly Hinweis[]>([]);

export function hebeHinweisAuf(quelle: string): void {
  hinweise.setze((alle) =>
    alle.some((h) => h.quelle === quelle) ? alle.filter((h) => h.quelle !== quelle) : alle,
  );
}

export function hinweisAus(quelle: string, text: string | null, ...taten: Hinweistat[]): void {
  if (!text) return hebeHinweisAuf(quelle);
  hinweise.setze((alle) => {
    const alt = alle.find((h) => h.quelle === quelle);
    if (alt?.text === text) return alle;
    return [...alle.filter((h) => h !== alt), { quelle, text, taten, zu: false }];
  });
}

export function schliesseHinweis(quelle: string): void {
  hinweise.setze((alle) => alle.map((h) => (h.quelle === quelle ? { ...h, zu: true } : h)));
}
