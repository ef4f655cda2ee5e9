import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";

interface Weg {
  id: string;
  /** A page within the view, such as "konten" in the settings. */
  seite: string | null;
}

export const weg = speicher<Weg>({ id: liesSeite("ansicht.haupt", "mail"), seite: null });

export function zeige(id: string, seite: string | null = null): void {
  merkeSeite("ansicht.haupt", id);
  weg.setze({ id, seite });
}
