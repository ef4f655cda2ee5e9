import { useEffect, useRef, useState } from "react";
import { befehle } from "../../befehle";
import { formularplatz, useGeheimnis } from "../../grund/getipptes";
import { useSpeicher } from "../../grund/speicher";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { Erklaerung, Leiste } from "../../teile/Zustand";
import { AUFBEWAHRUNG } from "./verbunden";
import { zuExchange } from "./verbindungslauf";

const LEER = { server: "", adresse: "", benutzer: "", tage: 365 };
const exchangeangaben = formularplatz("exchange", LEER, (f) => Boolean(f.server || f.adresse || f.benutzer));
const setze = (neu: Partial<typeof LEER>) => exchangeangaben.setze((alt) => ({ ...alt, ...neu }));

export function VerbindenExchange() {
  const angaben = useSpeicher(exchangeangaben);
  const { wartet, stand, fehler } = useSpeicher(zuExchange.lauf);
  const [kennwort, setKennwort] = useGeheimnis("exchange");
  const [hinweis, setHinweis] = useState("\u00a0"); // its line is there from the beginning: no field moves
  useEffect(() => zuExchange.vergissFehler, []);

  // Mostly the password was wrong, and no field had the focus while the server was asked.
  const formular = useRef<HTMLFormElement>(null);
  useEffect(() => {
    if (fehler) formular.current?.querySelector<HTMLInputElement>("[type=password]")?.focus();
  }, [fehler]);

  useEffect(() => {
    let da = true;
    befehle.windows_identitaet().then(
      (w) => {
        if (!da) return;
        if (!w.domaene) setHinweis("Keine AD-Domäne erkannt. Bitte die Kontodaten eintragen.");
        // What the user has typed meanwhile stays.
        exchangeangaben.setze((alt) => ({
          ...alt,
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
    await zuExchange.beginne(
      (befehle) =>
        befehle.exchange_verbinden({
          server: angaben.server.trim(),
          adresse: angaben.adresse.trim(),
          benutzer: angaben.benutzer.trim() || angaben.adresse.trim(),
          kennwort,
          windowsAnmeldung: false,
          aufbewahrungTage: angaben.tage,
        }),
      () => exchangeangaben.setze(LEER),
    );
    // Who has broken it off may be typing another one.
    setKennwort((jetzt) => (jetzt === kennwort ? "" : jetzt));
  };

  return (
    <form
      ref={formular}
      onSubmit={(e) => {
        e.preventDefault();
        if (!wartet) void verbinde();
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
        wert={angaben.tage}
        wahl={AUFBEWAHRUNG}
        onWert={(tage) => setze({ tage })}
        disabled={wartet}
      />
      {wartet && (
        <Leiste
          tat={
            <Knopf klein onClick={zuExchange.brichAb}>
              Abbrechen
            </Knopf>
          }
        >
          {stand || "Wird verbunden …"}
        </Leiste>
      )}
      {fehler && <Erklaerung {...fehler} />}
      <Knopf art="haupt" type="submit" disabled={wartet}>
        {fehler ? "Noch einmal versuchen" : "Verbinden"}
      </Knopf>
    </form>
  );
}
