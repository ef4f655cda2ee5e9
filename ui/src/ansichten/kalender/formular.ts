// The form for an appointment can be opened from every view, and from the window of a message.

import { speicher } from "../../grund/speicher";
import { vorhaben } from "../../grund/vorhaben";
import type { Termin } from "../../typen";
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

/** For the main window: goes on with what a killed program or a closed window has left. */
export function hueteTermine(): () => void {
  const wartend: Editorstand[] = [];
  const zeigeNaechsten = () => {
    if (!editor.lies() && wartend.length) editor.setze(wartend.shift()!);
  };
  const zeigeSpaeter = (stand: Editorstand) => {
    wartend.push({ ...stand, unterwegs: false, ungesichert: true });
    zeigeNaechsten();
  };
  const ende = [
    editor.horche(zeigeNaechsten),
    angefangene.uebernimm((stand) => {
      const { alt, eingabe } = stand;
      if (alt && istNeu(alt.id)) {
        // Nobody knows any more what became of it. But the program knows the form that has made it.
        const formular = alt.id.slice(NEU.length);
        return zeigeSpaeter({ alt: null, ganz: false, eingabe: { ...eingabe, formular } });
      }
      const { beginnMs, teilnehmer } = eingabe;
      // Nobody is invited to what has begun long ago without the user's looking at it.
      if (stand.unterwegs && (!teilnehmer.length || beginnMs > Date.now()))
        return void import("./speichern").then((m) => m.speichere(stand));
      zeigeSpaeter(stand);
    }),
  ];
  return () => ende.forEach((e) => e());
}
