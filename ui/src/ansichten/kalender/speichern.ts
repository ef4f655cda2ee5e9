import { meldeFehler } from "../../teile/Meldungen";
import { bleibendesKonto, kenneKonten } from "../../zustand/postfach";
import { adresseVon } from "../verfassen/empfaenger";
import { angefangene, editor, type Editorstand } from "./formular";
import { aendereTermin, legeAn } from "./taten";

/** Saves what the form held. Its words are kept until the provider has them; when it refuses, they come back. */
export async function speichere(stand: Editorstand): Promise<void> {
  const { alt, ganz, eingabe } = stand;
  const { nummer, titel } = eingabe;
  await angefangene.sichere(nummer, { ...stand, unterwegs: true });
  try {
    if (alt) await aendereTermin(alt, eingabe, ganz);
    else {
      await kenneKonten();
      await legeAn({
        ...eingabe,
        konto: bleibendesKonto(eingabe.konto),
        teilnehmer: eingabe.teilnehmer.map(adresseVon),
      });
    }
    await angefangene.sichere(nummer, null);
  } catch (grund) {
    const offen = { ...stand, unterwegs: false, ungesichert: true };
    void angefangene.sichere(nummer, offen);
    meldeFehler(grund, `„${titel}“ ist nicht gespeichert.`, {
      tat: { text: "Bearbeiten", tu: () => editor.setze(offen) },
    });
  }
}
