import { Ablehnung, nicht } from "../../aufruf";
import { meldeFehler } from "../../teile/Meldungen";
import { biete, nimmZurueck } from "../../zustand/angebote";
import { formularVon, istNeu } from "./eingabe";
import { angefangene, editor, type Editorstand } from "./formular";

/** For the main window: offers what a killed program or a closed window has left. */
export function hueteTermine(): () => void {
  const schluessel = (nummer: string) => `termin/${nummer}`;
  const bieteAn = (stand: Editorstand, nummer: string) =>
    biete({
      schluessel: schluessel(nummer),
      text: `Nicht gespeicherter Termin: ${stand.eingabe.titel.trim() || "(ohne Titel)"}`,
      weiter: () => {
        nimmZurueck(schluessel(nummer));
        editor.setze({ ...stand, ungesichert: true });
      },
      verwirf: () => {
        nimmZurueck(schluessel(nummer));
        return angefangene.sichere(nummer, null);
      },
    });
  return angefangene.uebernimm(
    (stand, nummer, klage) => {
      const { alt, eingabe } = stand;
      if (klage) {
        const grund = new Ablehnung(klage);
        meldeFehler(grund, `„${eingabe.titel}“ ist ${nicht(grund)} gespeichert.`);
      }
      if (alt && istNeu(alt.id)) {
        // Nobody knows any more what became of it. But the program knows the form that has made it.
        const formular = formularVon(alt.id);
        return bieteAn({ alt: null, ganz: false, eingabe: { ...eingabe, formular } }, nummer);
      }
      bieteAn(stand, nummer);
    },
    (nummer) => nimmZurueck(schluessel(nummer)),
  );
}
