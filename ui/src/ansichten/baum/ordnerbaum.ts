import type { Ordner } from "../../typen";

export interface Baumzeile {
  ordner: Ordner;
  tiefe: number;
  hatKinder: boolean;
  /** Folders with the same parent, this one included, in their order. */
  geschwister: readonly Ordner[];
}

/** The visible rows of a folder tree. A folder whose parent is not in the list stands at the top. */
export function baumzeilen(ordner: readonly Ordner[], offen: (id: string) => boolean): Baumzeile[] {
  const ids = new Set(ordner.map((o) => o.id));
  const kinder = new Map<string | null, Ordner[]>();
  for (const o of ordner) {
    const eltern = o.parent !== null && ids.has(o.parent) ? o.parent : null;
    const reihe = kinder.get(eltern);
    if (reihe) reihe.push(o);
    else kinder.set(eltern, [o]);
  }
  const zeilen: Baumzeile[] = [];
  const steige = (eltern: string | null, tiefe: number) => {
    const geschwister = kinder.get(eltern) ?? [];
    for (const o of geschwister) {
      zeilen.push({ ordner: o, tiefe, hatKinder: kinder.has(o.id), geschwister });
      if (offen(o.id)) steige(o.id, tiefe + 1);
    }
  };
  steige(null, 0);
  return zeilen;
}

/** The server's own outbox. It is empty but for a moment, and beside ours it would only be a second one. */
export function istServerausgang(o: Ordner): boolean {
  return o.role === "other" && /^(Postausgang|Outbox)$/i.test(o.name);
}

/** Ids from the folder's parent up to the top. */
export function vorfahren(ordner: readonly Ordner[], id: string): string[] {
  const je = new Map(ordner.map((o) => [o.id, o]));
  const weg: string[] = [];
  let o = je.get(id);
  while (o?.parent && o.parent !== id && !weg.includes(o.parent)) {
    weg.push(o.parent);
    o = je.get(o.parent);
  }
  return weg;
}

/** "Projekte / Nordhafen" */
export function ordnerpfad(ordner: readonly Ordner[], id: string): string {
  const je = new Map(ordner.map((o) => [o.id, o.name]));
  return [id, ...vorfahren(ordner, id)]
    .map((x) => je.get(x))
    .filter((name) => name !== undefined)
    .reverse()
    .join(" / ");
}

/** All favourites, in the user's order; the ones without a place follow. */
export function favoriten(alle: readonly Ordner[], reihe: readonly string[]): Ordner[] {
  const platz = (o: Ordner) => {
    const i = reihe.indexOf(o.id);
    return i < 0 ? reihe.length : i;
  };
  return alle.filter((o) => o.favorit).sort((a, b) => platz(a) - platz(b));
}

/** The list with `was` moved before or behind `ziel`. */
export function umgestellt<T>(reihe: readonly T[], was: T, ziel: T, dahinter: boolean): T[] {
  if (was === ziel) return [...reihe];
  const rest = reihe.filter((x) => x !== was);
  const stelle = rest.indexOf(ziel);
  if (stelle < 0) return [...reihe];
  rest.splice(stelle + (dahinter ? 1 : 0), 0, was);
  return rest;
}
