import { useEffect } from "react";
import { useSpeicher } from "../../grund/speicher";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { kopiere } from "../../teile/kopieren";
import { Erklaerung, Leiste } from "../../teile/Zustand";
import { brichAnmeldungAb, browseranmeldung, meldeImBrowserAn, setzeAnmeldung } from "./browseranmeldung";
import { deuteVerbindungsfehler } from "./verbindungsfehler";
import { AUFBEWAHRUNG } from "./verbunden";

export function VerbindenMicrosoft() {
  const { adresse, tage, wartet, fehler } = useSpeicher(browseranmeldung);
  useEffect(() => () => setzeAnmeldung({ fehler: null }), []);

  return (
    <form
      onSubmit={(e) => {
        e.preventDefault();
        void meldeImBrowserAn(false);
      }}
    >
      <Textfeld
        name="E-Mail-Adresse (freiwillig)"
        type="email"
        autoComplete="email"
        placeholder="name@firma.de"
        wert={adresse}
        onWert={(neu) => setzeAnmeldung({ adresse: neu })}
        disabled={wartet}
      />
      <Auswahl
        name="Auf diesem Rechner behalten"
        wert={tage}
        wahl={AUFBEWAHRUNG}
        onWert={(neu) => setzeAnmeldung({ tage: neu })}
        disabled={wartet}
      />
      {wartet && (
        <Leiste
          symbol="browser"
          tat={
            <Knopf klein onClick={brichAnmeldungAb}>
              Abbrechen
            </Knopf>
          }
        >
          Bitte im Browser anmelden …
        </Leiste>
      )}
      {fehler && <Erklaerung {...deuteVerbindungsfehler(fehler.text)} />}
      {fehler?.freigabe && (
        <div className="qd-freigabe">
          <p>Mit diesem Link erlaubt ein Administrator den Zugriff für die ganze Firma:</p>
          <code>{fehler.freigabe}</code>
          <div>
            <Knopf symbol="copy" onClick={() => kopiere(fehler.freigabe!, "Link kopiert.")}>
              Link kopieren
            </Knopf>
            <Knopf onClick={() => void meldeImBrowserAn(true)}>Freigabe erteilen</Knopf>
          </div>
        </div>
      )}
      <Knopf art="haupt" type="submit" disabled={wartet}>
        {fehler ? "Noch einmal versuchen" : "Anmelden"}
      </Knopf>
    </form>
  );
}
