import { imHauptfenster } from "../../grund/hauptfenster";
import { uhrzeit } from "../../grund/zeit";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { bleibendesKonto, kenneKonten } from "../../zustand/postfach";
import { weg } from "../../zustand/weg";
import { adresseVon } from "../verfassen/empfaenger";
import { angefangene, editor, type Editorstand } from "./formular";
import { bereich, blick } from "./blick";
import type { Eingabe } from "./eingabe";
import { tagtext, tageVon } from "./tage";
import { aendereTermin, legeAn } from "./taten";

/** Whoever has chosen a day that isn't shown would wonder whether the appointment is there. */
function sageWann(e: Eingabe): void {
  const [von, bis] = bereich(blick.lies());
  const [erster, letzter] = tageVon(e);
  const zuSehen = imHauptfenster() && weg.lies().id === "kalender" && erster <= bis && letzter >= von;
  if (zuSehen) return;
  const tag = tagtext(erster, { weekday: "long", day: "numeric", month: "long" });
  melde(`„${e.titel}“ steht am ${tag}${e.ganztaegig ? "" : `, um ${uhrzeit(e.beginnMs)}`} im Kalender.`);
}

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
    sageWann(eingabe);
  } catch (grund) {
    const offen = { ...stand, unterwegs: false, ungesichert: true };
    void angefangene.sichere(nummer, offen);
    meldeFehler(grund, `„${titel}“ ist nicht gespeichert.`, {
      tat: { text: "Bearbeiten", tu: () => editor.setze(offen) },
    });
  }
}
