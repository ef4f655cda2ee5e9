// The form for an appointment can be opened from every view, and from the window of a message.

import { speicher } from "../../grund/speicher";
import { vorhaben } from "../../grund/vorhaben";
import type { Termin } from "../../typen";
import type { Eingabe, Zeiten } from "./eingabe";

export interface Editorstand {
  /** The appointment that is changed; null makes a new one. */
  alt: Termin | null;
  /** `alt` stands for a whole series. */
  ganz: boolean;
  eingabe: Eingabe;
  /** Nothing of it is kept anywhere else: it comes back from a failure, or from an earlier run. */
  ungesichert?: boolean;
}

export const angefangene = vorhaben<Editorstand>("termin");

export const editor = speicher<Editorstand | null>(null);

/** What was made last. */
export const gemacht = speicher<Pick<Termin, "konto" | "id"> | null>(null);

/** The times in the open form: the calendar behind it shows them. */
export const geplant = speicher<(Zeiten & { titel: string }) | null>(null);
