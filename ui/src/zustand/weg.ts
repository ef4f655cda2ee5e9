import { liesSeite, merkeSeite } from "../grund/seitenspeicher";
import { speicher } from "../grund/speicher";

interface Weg {
  id: string;
  /** The page of the settings, such as "konten". It stays while another view is shown. */
  seite: string | null;
}

export const weg = speicher<Weg>({ id: liesSeite("ansicht.haupt", "mail"), seite: null });

/** The view that will probably be shown next: the pointer is over its button. */
export const absehbar = speicher<string | null>(null);

/** Without a page the view comes back as it was left. */
export function zeige(id: string, seite = weg.lies().seite): void {
  merkeSeite("ansicht.haupt", id);
  weg.setze((w) => (w.id === id && w.seite === seite ? w : { id, seite }));
}
