// The one form that a view of the main window has open: after an update or a killed program it stands there again at
// once, and the user goes on. What can be under way several times, or in any window, is kept by `vorhaben`.

import { imHauptfenster } from "./fenster";
import { liesSeite, merkeSeite, vergissSeite } from "./seitenspeicher";
import { speicher, type Speicher } from "./speicher";

/** Starts as it was left, or as `leer`. `hatNeues`: something would be lost. */
export function formularplatz<T>(name: string, leer: T, hatNeues: (wert: T) => boolean): Speicher<T> {
  if (!imHauptfenster()) return speicher(leer);
  const schluessel = `formular.${name}`;
  const platz = speicher(liesSeite<T | null>(schluessel, null) ?? leer);
  platz.horche(() => {
    const wert = platz.lies();
    if (hatNeues(wert)) merkeSeite(schluessel, wert);
    else vergissSeite(schluessel);
  });
  return platz;
}
