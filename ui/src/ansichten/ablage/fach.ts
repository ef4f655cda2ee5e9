// Entries and the folders they lie in.

export interface Eintrag {
  id: string;
  konto: string;
  /** "" is the account's default folder. */
  ordner: string;
  /** What is done is no longer counted. */
  erledigt?: boolean;
}

export interface Fach {
  id: string;
  konto: string;
  name: string;
  standard: boolean;
  anzahl?: number;
}

/** Where entries stand whose account has no folders. */
const OHNE = "Ohne Ordner";

const zaehlt = (e: Eintrag) => !e.erledigt;

export function gezaehlt(faecher: readonly Fach[], eintraege: readonly Eintrag[]): readonly Fach[] {
  const anzahl = new Map<string | undefined, number>();
  for (const e of eintraege.filter(zaehlt)) {
    const id = fachVon(e, faecher)?.id;
    anzahl.set(id, (anzahl.get(id) ?? 0) + 1);
  }
  return faecher.map((f) => ({ ...f, anzahl: anzahl.get(f.id) ?? 0 }));
}

/** An entry whose folder is unknown here belongs to the default one. */
export function fachVon(e: Eintrag, faecher: readonly Fach[]): Fach | undefined {
  return faecher.find((f) => f.id === e.ordner) ?? faecher.find((f) => f.standard);
}

/** The folders of an account, with one for what lies in none; `immer`: also while nothing does. */
export function faecherMitRest(
  konto: string,
  { faecher, eintraege }: { faecher: readonly Fach[]; eintraege: readonly Eintrag[] },
  immer = false,
): readonly Fach[] {
  if (faecher.some((f) => f.standard)) return faecher;
  const bekannt = new Set(faecher.map((f) => f.id));
  const rest = eintraege.filter((e) => !bekannt.has(e.ordner));
  return rest.length || immer
    ? [...faecher, { id: "", konto, name: OHNE, standard: false, anzahl: rest.filter(zaehlt).length }]
    : faecher;
}
