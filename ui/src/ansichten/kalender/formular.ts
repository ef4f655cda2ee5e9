// The form for an appointment can be opened from every view, and from the window of a message.

import { speicher } from "../../grund/speicher";
import { vorhaben } from "../../grund/vorhaben";
import type { Termin } from "../../typen";
import { biete, nimmZurueck } from "../../zustand/angebote";
import type { Eingabe, Zeiten } from "./taten";

export interface Editorstand {
  /** The appointment that is changed; null makes a new one. */
  alt: Termin | null;
  /** `alt` stands for a whole series. */
  ganz: boolean;
  eingabe: Eingabe;
  /** Nothing of it is kept anywhere else: it comes back from a failure, or from an earlier run. */
  ungesichert?: boolean;
  /** The user has saved it, and the provider hasn't answered yet. */
  unterwegs?: boolean;
}

const NEU = "neu:";
/** Of an appointment that has none yet. */
export const neueKennung = (formular: string) => `${NEU}${formular}`;
export const istNeu = (id: string) => id.startsWith(NEU);

export const angefangene = vorhaben<Editorstand>("termin");

export const editor = speicher<Editorstand | null>(null);

/** The times in the open form: the calendar behind it shows them. */
export const geplant = speicher<(Zeiten & { titel: string }) | null>(null);

/** For the main window: saves or offers what a killed program or a closed window has left. */
export function hueteTermine(): () => void {
  const schluessel = (nummer: string) => `termin/${nummer}`;
  const bieteAn = (stand: Editorstand, nummer: string) =>
    biete({
      schluessel: schluessel(nummer),
      text: `Nicht gespeicherter Termin: ${stand.eingabe.titel.trim() || "(ohne Titel)"}`,
      weiter: () => {
        nimmZurueck(schluessel(nummer));
        editor.setze({ ...stand, unterwegs: false, ungesichert: true });
      },
      verwirf: () => {
        nimmZurueck(schluessel(nummer));
        return angefangene.sichere(nummer, null);
      },
    });
  return angefangene.uebernimm(
    (stand, nummer) => {
      const { alt, eingabe } = stand;
      if (alt && istNeu(alt.id)) {
        // Nobody knows any more what became of it. But the program knows the form that has made it.
        const formular = alt.id.slice(NEU.length);
        return bieteAn({ alt: null, ganz: false, eingabe: { ...eingabe, formular } }, nummer);
      }
      const { beginnMs, teilnehmer } = eingabe;
      // Nobody is invited to what has begun long ago without the user's looking at it.
      if (stand.unterwegs && (!teilnehmer.length || beginnMs > Date.now()))
        return void import("./speichern").then((m) => m.speichere(stand));
      bieteAn(stand, nummer);
    },
    (nummer) => nimmZurueck(schluessel(nummer)),
  );
}
