// What stands in the form for an appointment.

import type { Termin } from "../../typen";

export type Zeiten = Pick<Termin, "beginnMs" | "endeMs" | "ganztaegig">;

/** What the form holds. */
export interface Eingabe extends Zeiten {
  /** Of the form. Tells the program that a new appointment is the same one when it is saved again. */
  nummer: string;
  /** The number of an earlier form that has made this appointment. */
  formular?: string;
  konto: string;
  titel: string;
  ort: string;
  nachricht: string;
  teilnehmer: readonly string[];
  regel: string | null;
  /** When the date begins at which the form of its series was opened. */
  terminMs?: number;
}

const NEU = "neu:";

/** Of an appointment that has none yet. */
export const neueKennung = (formular: string) => `${NEU}${formular}`;
export const istNeu = (id: string) => id.startsWith(NEU);

/** The number of the form that has made the appointment with such an id. */
export const formularVon = (id: string) => id.slice(NEU.length);
