import { imHauptfenster } from "./fenster";
import { liesSeite, merkeSeite, vergissSeite } from "./seitenspeicher";

/** Where a form of the main window keeps what is written in it: an update or a killed program loses nothing. */
export function formularplatz<T>(name: string) {
  const schluessel = `formular.${name}`;
  const hier = imHauptfenster();
  return {
    /** What was not saved last time. */
    anfang: hier ? liesSeite<T | null>(schluessel, null) : null,
    /** Null when there is nothing to lose. */
    sichere(stand: T | null): void {
      if (!hier) return;
      if (stand) merkeSeite(schluessel, stand);
      else vergissSeite(schluessel);
    },
  };
}
