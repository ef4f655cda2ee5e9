import { useEffect, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Erklaerung } from "../../teile/Zustand";
import { AUFBEWAHRUNG, nachVerbinden } from "./verbunden";
import { deuteVerbindungsfehler } from "./verbindungsfehler";

const LEER = { server: "", adresse: "", benutzer: "" };

export function VerbindenExchange() {
  const [angaben, setAngaben] = useState(LEER);
  const [kennwort, setKennwort] = useState("");
  const [tage, setTage] = useState<number>(365);
  const [hinweis, setHinweis] = useState("\u00a0"); // its line is there from the beginning: no field moves
  const [fehler, setFehler] = useState<string | null>(null);
  const [wartet, arbeite] = useArbeit();
  const setze = (neu: Partial<typeof LEER>) => setAngaben((alt) => ({ ...alt, ...neu }));

  useEffect(() => {
    let da = true;
    befehle.windows_identitaet().then(
      (w) => {
        if (!da) return;
        if (!w.domaene) setHinweis("Keine AD-Domäne erkannt. Bitte die Kontodaten eintragen.");
        // What the user has typed meanwhile stays.
        setAngaben((alt) => ({
          server: alt.server || (w.ewsServer ?? ""),
          adresse: alt.adresse || (w.adresse ?? ""),
          benutzer: alt.benutzer || (w.domaene ? w.benutzer : ""),
        }));
      },
      () => undefined,
    );
    return () => void (da = false);
  }, []);

  const verbinde = async () => {
    setFehler(null);
    try {
      const verbunden = await befehle.exchange_verbinden({
        server: angaben.server.trim(),
        adresse: angaben.adresse.trim(),
        benutzer: angaben.benutzer.trim() || angaben.adresse.trim(),
        kennwort,
        windowsAnmeldung: false,
        aufbewahrungTage: tage,
      });
      melde(`${verbunden} ist verbunden.`);
      await nachVerbinden();
    } catch (e) {
      setFehler(fehlertext(e));
    } finally {
      setKennwort("");
    }
  };

  return (
    <form
      onSubmit={(e) => {
        e.preventDefault();
        if (!wartet) arbeite(verbinde);
      }}
    >
      <p className="qd-start-hinweis">{hinweis}</p>
      <Textfeld
        name="E-Mail-Adresse"
        type="email"
        required
        placeholder="name@firma.de"
        wert={angaben.adresse}
        onWert={(adresse) => setze({ adresse })}
        disabled={wartet}
      />
      <Textfeld
        name="Server"
        required
        placeholder="mail.firma.de"
        wert={angaben.server}
        onWert={(server) => setze({ server })}
        disabled={wartet}
      />
      <div className="qd-paar">
        <Textfeld
          name="Benutzer"
          placeholder="wie die Adresse"
          autoComplete="username"
          wert={angaben.benutzer}
          onWert={(benutzer) => setze({ benutzer })}
          disabled={wartet}
        />
        <Textfeld
          name="Kennwort"
          type="password"
          required
          autoComplete="off"
          wert={kennwort}
          onWert={setKennwort}
          disabled={wartet}
        />
      </div>
      <Auswahl
        name="Auf diesem Rechner behalten"
        wert={tage}
        wahl={AUFBEWAHRUNG}
        onWert={setTage}
        disabled={wartet}
      />
      {fehler && <Erklaerung {...deuteVerbindungsfehler(fehler)} />}
      <Knopf art="haupt" type="submit" disabled={wartet}>
        {wartet ? "Wird verbunden …" : fehler ? "Noch einmal versuchen" : "Verbinden"}
      </Knopf>
    </form>
  );
}
