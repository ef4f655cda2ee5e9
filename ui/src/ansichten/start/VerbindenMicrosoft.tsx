import { useEffect } from "react";
import { speicher, useSpeicher } from "../../grund/speicher";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { Erklaerung, Leiste } from "../../teile/Zustand";
import { Freigabelink } from "./Freigabelink";
import { imBrowser } from "./verbindungslauf";
import { AUFBEWAHRUNG } from "./verbunden";

const LEER = { adresse: "", tage: 365 };
const angaben = speicher(LEER);

/** `mitFreigabe`: an administrator allows the access for the whole company first. */
function meldeAn(mitFreigabe: boolean): Promise<void> {
  const { adresse, tage } = angaben.lies();
  return imBrowser.beginne(
    async (befehle) => {
      if (mitFreigabe) await befehle.freigabe_starten({ adresse: adresse.trim() });
      return befehle.konto_verbinden({ adresse: adresse.trim() || null, aufbewahrungTage: tage });
    },
    () => angaben.setze(LEER),
  );
}

export function VerbindenMicrosoft() {
  const { adresse, tage } = useSpeicher(angaben);
  const { wartet, stand, fehler } = useSpeicher(imBrowser.lauf);
  useEffect(() => imBrowser.vergissFehler, []);

  return (
    <form
      onSubmit={(e) => {
        e.preventDefault();
        void meldeAn(false);
      }}
    >
      <Textfeld
        name="E-Mail-Adresse (freiwillig)"
        type="email"
        autoComplete="email"
        placeholder="name@firma.de"
        wert={adresse}
        onWert={(neu) => angaben.setze((alt) => ({ ...alt, adresse: neu }))}
        disabled={wartet}
      />
      <Auswahl
        name="Auf diesem Rechner behalten"
        wert={tage}
        wahl={AUFBEWAHRUNG}
        onWert={(neu) => angaben.setze((alt) => ({ ...alt, tage: neu }))}
        disabled={wartet}
      />
      {wartet && (
        <Leiste
          symbol={stand ? undefined : "browser"}
          tat={
            <Knopf klein onClick={imBrowser.brichAb}>
              Abbrechen
            </Knopf>
          }
        >
          {stand || "Bitte im Browser anmelden …"}
        </Leiste>
      )}
      {fehler && <Erklaerung {...fehler} />}
      {fehler?.freigabe && <Freigabelink adresse={fehler.freigabe} onErteilen={() => void meldeAn(true)} />}
      <Knopf art="haupt" type="submit" disabled={wartet}>
        {fehler ? "Noch einmal versuchen" : "Anmelden"}
      </Knopf>
    </form>
  );
}
