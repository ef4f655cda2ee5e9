// The form for an appointment can be opened from every view, and from the window of a message.

import { formularplatz } from "../../grund/formularplatz";
import { speicher } from "../../grund/speicher";
import type { Termin } from "../../typen";
import type { Eingabe, Zeiten } from "./taten";

interface Editorstand {
  /** The appointment that is changed; null makes a new one. */
  alt: Termin | null;
  /** `alt` stands for a whole series. */
  ganz: boolean;
  eingabe: Eingabe;
  /** It comes back from a failure: nothing of it is kept anywhere else. */
  ungesichert?: boolean;
}

export const editorplatz = formularplatz<Editorstand>("termin");

export const editor = speicher<Editorstand | null>(editorplatz.anfang);

/** The times in the open form: the calendar behind it shows them. */
export const geplant = speicher<(Zeiten & { titel: string }) | null>(null);
