import { useEffect, useRef, useState } from "react";
import { leitung, type Leitung } from "../../leitung";
import { speicher, useSpeicher } from "../../grund/speicher";
import { setzeAnmeldeweg } from "../../teile/Anmeldeweg";
import { Dialog } from "../../teile/Dialog";
import { Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Erklaerung } from "../../teile/Zustand";
import { angemeldet, setzeNeuAnmelden } from "../../zustand/hinweise";
import { postfaecher } from "../../zustand/postfach";
import { Freigabelink } from "./Freigabelink";
import { verbindungsfehler, type Verbindungsfehler } from "./verbindungslauf";
import { nachVerbinden } from "./verbunden";

const offen = speicher<string | null>(null);

/** Asks for a valid sign-in of this account. A shared mailbox is opened by its owner's. */
export function meldeNeuAn(konto: string): void {
  offen.setze(postfaecher.lies().konten?.find((k) => k.adresse === konto)?.haupt ?? konto);
}
setzeNeuAnmelden(meldeNeuAn);

/** The dialogue of `meldeNeuAn`, wherever it was called from. */
export function NeuAnmelden() {
  useEffect(() => {
    setzeAnmeldeweg(meldeNeuAn);
    return () => setzeAnmeldeweg(null);
  }, []);
  const konto = useSpeicher(offen);
  const art = useSpeicher(postfaecher, (p) => p.konten?.find((k) => k.adresse === konto)?.protokoll);
  return konto && art && <Anmeldung key={konto} konto={konto} imBrowser={art === "graph"} />;
}

function Anmeldung({ konto, imBrowser }: { konto: string; imBrowser: boolean }) {
  const [kennwort, setKennwort] = useState("");
  const [fehler, setFehler] = useState<Verbindungsfehler | null>(null);
  const [wartet, setWartet] = useState(false);
  const laufende = useRef<Leitung>(undefined);
  const schliesse = () => {
    laufende.current?.lege();
    laufende.current = undefined;
    offen.setze(null);
  };

  /** `mitFreigabe`: an administrator allows the access for the whole company first. */
  const meldeAn = async (mitFreigabe = false) => {
    const l = leitung(() => undefined);
    laufende.current = l;
    setFehler(null);
    setWartet(true);
    try {
      if (mitFreigabe) await l.befehle.freigabe_starten({ adresse: konto });
      await l.befehle.neu_anmelden({ adresse: konto, kennwort: imBrowser ? null : kennwort });
      if (laufende.current !== l) return;
      offen.setze(null);
      angemeldet(konto);
      melde(`${konto} ist wieder angemeldet.`);
      await nachVerbinden();
    } catch (e) {
      if (laufende.current === l) setFehler(verbindungsfehler(e));
    }
    setWartet(false);
    setKennwort("");
  };
  // Whoever chose it has nothing more to say when the browser asks.
  const begonnen = useRef(false);
  useEffect(() => {
    if (!imBrowser || begonnen.current) return;
    begonnen.current = true;
    void meldeAn();
  });

  return (
    <Dialog
      titel="Neu anmelden"
      onSchliessen={schliesse}
      onSenden={() => !wartet && (imBrowser || kennwort) && void meldeAn()}
      fuss={
        <>
          <Knopf onClick={schliesse}>Abbrechen</Knopf>
          {!(imBrowser && wartet) && (
            <Knopf art="haupt" type="submit" disabled={wartet || !(imBrowser || kennwort)}>
              {fehler ? "Noch einmal versuchen" : "Anmelden"}
            </Knopf>
          )}
        </>
      }
    >
      {imBrowser ? (
        <p>{wartet ? `Bitte ${konto} im Browser anmelden …` : konto}</p>
      ) : (
        <Textfeld
          name={`Kennwort von ${konto}`}
          type="password"
          autoComplete="off"
          wert={kennwort}
          onWert={setKennwort}
          disabled={wartet}
          data-fokus
        />
      )}
      {fehler && <Erklaerung {...fehler} />}
      {fehler?.freigabe && <Freigabelink adresse={fehler.freigabe} onErteilen={() => void meldeAn(true)} />}
    </Dialog>
  );
}
