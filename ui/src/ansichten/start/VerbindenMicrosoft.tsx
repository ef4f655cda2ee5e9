import { useRef, useState } from "react";
import { Ablehnung, fehlertext } from "../../aufruf";
import { leitung, type Leitung } from "../../leitung";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Leiste } from "../../teile/Zustand";
import { AUFBEWAHRUNG, nachVerbinden } from "./verbunden";

export function VerbindenMicrosoft({ onVerbunden }: { onVerbunden?: (adresse: string) => void }) {
  const [adresse, setAdresse] = useState("");
  const [tage, setTage] = useState<number>(365);
  const [fehler, setFehler] = useState<{ text: string; freigabe: string | null } | null>(null);
  const [wartet, arbeite] = useArbeit();

  const laufende = useRef<Leitung>(undefined);
  const versuche = async (mitFreigabe: boolean) => {
    setFehler(null);
    const l = leitung(() => undefined);
    laufende.current = l;
    try {
      if (mitFreigabe) await l.befehle.freigabe_starten({ adresse: adresse.trim() });
      const verbunden = await l.befehle.konto_verbinden({
        adresse: adresse.trim() || null,
        aufbewahrungTage: tage,
      });
      melde(`${verbunden} ist verbunden.`);
      onVerbunden?.(verbunden);
      await nachVerbinden();
    } catch (e) {
      if (laufende.current !== l) return;
      setFehler({ text: fehlertext(e), freigabe: e instanceof Ablehnung ? e.freigabe : null });
    }
  };
  const verbinde = () => versuche(false);
  const gibFrei = () => versuche(true);
  const brichAb = () => {
    laufende.current?.lege();
    laufende.current = undefined;
  };

  return (
    <form
      onSubmit={(e) => {
        e.preventDefault();
        if (!wartet) arbeite(verbinde);
      }}
    >
      <Textfeld
        name="E-Mail-Adresse (freiwillig)"
        type="email"
        autoComplete="email"
        placeholder="name@firma.de"
        wert={adresse}
        onWert={setAdresse}
        disabled={wartet}
      />
      <Auswahl
        name="Auf diesem Rechner behalten"
        wert={tage}
        wahl={AUFBEWAHRUNG}
        onWert={setTage}
        disabled={wartet}
      />
      {wartet && (
        <Leiste
          symbol="browser"
          tat={
            <Knopf klein onClick={brichAb}>
              Abbrechen
            </Knopf>
          }
        >
          Bitte im Browser anmelden …
        </Leiste>
      )}
      {fehler && <Leiste art="fehler">{fehler.text}</Leiste>}
      {fehler?.freigabe && (
        <div className="qd-freigabe">
          <p>Mit diesem Link erlaubt ein Administrator den Zugriff für die ganze Firma:</p>
          <code>{fehler.freigabe}</code>
          <div>
            <Knopf
              symbol="copy"
              onClick={() =>
                navigator.clipboard.writeText(fehler.freigabe!).then(() => melde("Link kopiert."))
              }
            >
              Link kopieren
            </Knopf>
            <Knopf onClick={() => arbeite(gibFrei)}>Freigabe erteilen</Knopf>
          </div>
        </div>
      )}
      <Knopf art="haupt" type="submit" disabled={wartet}>
        {fehler ? "Noch einmal versuchen" : "Anmelden"}
      </Knopf>
    </form>
  );
}
