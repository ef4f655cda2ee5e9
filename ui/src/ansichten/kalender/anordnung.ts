// Where appointments lie: side by side within a day, in lanes above the days.

export interface Platz<T> {
  wert: T;
  von: number;
  bis: number;
  /** The place from the left and the width, as shares of the day's column. */
  links: number;
  breite: number;
}

/**
 * Appointments of one day side by side where they overlap. Each takes the first free column and then
 * grows to the right as far as nothing is in its way.
 */
export function nebeneinander<T>(eintraege: readonly { wert: T; von: number; bis: number }[]): Platz<T>[] {
  const sortiert = [...eintraege].sort((a, b) => a.von - b.von || b.bis - a.bis);
  const fertig: Platz<T>[] = [];
  let gruppe: { wert: T; von: number; bis: number; spalte: number }[] = [];
  /** The same by columns, from top to bottom. */
  let spalten: (typeof gruppe)[] = [];
  let ende = -Infinity;

  const schliesseGruppe = () => {
    for (const e of gruppe) {
      let frei = e.spalte + 1;
      while (frei < spalten.length && !spalten[frei]!.some((a) => a.von < e.bis && e.von < a.bis)) frei++;
      fertig.push({
        wert: e.wert,
        von: e.von,
        bis: e.bis,
        links: e.spalte / spalten.length,
        breite: (frei - e.spalte) / spalten.length,
      });
    }
    gruppe = [];
    spalten = [];
  };

  for (const e of sortiert) {
    if (e.von >= ende) schliesseGruppe();
    let spalte = spalten.findIndex((s) => s.at(-1)!.bis <= e.von);
    if (spalte < 0) spalte = spalten.push([]) - 1;
    const platz = { ...e, spalte };
    gruppe.push(platz);
    spalten[spalte]!.push(platz);
    ende = gruppe.length === 1 ? e.bis : Math.max(ende, e.bis);
  }
  schliesseGruppe();
  return fertig;
}

export interface Bahn<T> {
  wert: T;
  /** First and last column, within the ones that are shown. */
  von: number;
  bis: number;
  bahn: number;
  /** Goes on beyond the left or right edge. */
  davor: boolean;
  danach: boolean;
}

/** Bars over several days, each in the first lane that is free for its whole length. */
export function bahnen<T>(
  eintraege: readonly { wert: T; von: number; bis: number }[],
  erste: number,
  letzte: number,
): Bahn<T>[] {
  const belegt: number[] = [];
  return eintraege
    .filter((e) => e.bis >= erste && e.von <= letzte)
    .sort((a, b) => a.von - b.von || b.bis - a.bis)
    .map((e) => {
      const von = Math.max(e.von, erste);
      const bis = Math.min(e.bis, letzte);
      let bahn = 0;
      while ((belegt[bahn] ?? -Infinity) >= von) bahn++;
      belegt[bahn] = bis;
      return {
        wert: e.wert,
        von: von - erste,
        bis: bis - erste,
        bahn,
        davor: e.von < erste,
        danach: e.bis > letzte,
      };
    });
}
