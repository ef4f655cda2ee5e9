import type { Grenzen } from "../../../programm";
import { useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { oeffneLink } from "../../teile/fenster";
import { useLaden } from "../../grund/laden";
import { useUnfertig } from "../../grund/getipptes";
import { Auswahl, Schalter, Textblock, Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Leiste } from "../../teile/Zustand";
import type { Rueckmeldungsumstaende } from "../../typenDienste";
import { Abschnitt } from "../../teile/Abschnitt";

const ARTEN = [
  ["fehler", "Fehler"],
  ["wunsch", "Wunsch"],
  ["frage", "Frage"],
] as const;

const TITEL_HOECHSTENS: Grenzen["rueckmeldungstitel"] = 160;

export function Rueckmeldungen() {
  const { wert, fehler, neu } = useLaden("rueckmeldungen", befehle.rueckmeldung_umstaende);
  return (
    <Abschnitt titel="Rückmeldungen" text="Fehler, Wünsche und Fragen gehen an den Dienst dieser Adresse.">
      <Fehlerleiste text={fehler} onErneut={neu} />
      {wert && <Adresse alt={wert.ziel} onGespeichert={neu} />}
      {wert?.ziel && <Formular umstaende={wert} onAuffrischen={neu} />}
    </Abschnitt>
  );
}

function Adresse({ alt, onGespeichert }: { alt: string; onGespeichert: () => void }) {
  const {
    wert: { ziel },
    aendere,
    gesichert,
  } = useUnfertig("dienst der rueckmeldungen", { ziel: alt });
  const speichere = async () => {
    try {
      await befehle.rueckmeldung_ziel_setzen({ ziel });
      melde(ziel.trim() ? "Die Adresse ist gespeichert." : "Rückmeldungen sind ausgeschaltet.");
      gesichert();
      onGespeichert();
    } catch (e) {
      meldeFehler(e);
    }
  };
  return (
    <form
      onSubmit={(e) => {
        e.preventDefault();
        void speichere();
      }}
    >
      <div className="qd-eingabereihe">
        <Textfeld
          name="Adresse des Dienstes"
          placeholder="https://…"
          wert={ziel}
          onWert={(neu) => aendere({ ziel: neu })}
        />
        <Knopf type="submit" disabled={ziel.trim() === alt}>
          Speichern
        </Knopf>
      </div>
      <p className="qd-schwach">Der Schlüssel liegt beim Dienst, nicht in diesem Programm.</p>
    </form>
  );
}

/** Shows all that leaves with the report. What the log got since then stays here. */
function Formular({
  umstaende: u,
  onAuffrischen,
}: {
  umstaende: Rueckmeldungsumstaende;
  onAuffrischen: () => void;
}) {
  const { wert, fortgesetzt, aendere, gesichert } = useUnfertig("rueckmeldung", {
    art: "fehler" as (typeof ARTEN)[number][0],
    titel: "",
    text: "",
    mitProtokoll: false,
  });
  const [fehler, setFehler] = useState<string | null>(null);
  const [vorgang, setVorgang] = useState<{ url: string; nummer: number } | null>(null);
  const sende = async () => {
    setFehler(null);
    setVorgang(null);
    try {
      setVorgang(await befehle.rueckmeldung_senden({ ...wert, protokoll: u.protokoll }));
      gesichert();
    } catch (e) {
      setFehler(fehlertext(e));
    }
  };
  return (
    <>
      <div className="qd-eingabereihe">
        <Textfeld
          name="Überschrift"
          autoFocus={fortgesetzt}
          maxLength={TITEL_HOECHSTENS}
          wert={wert.titel}
          onWert={(titel) => aendere({ titel })}
        />
        <Auswahl name="Art" wert={wert.art} wahl={ARTEN} onWert={(art) => aendere({ art })} />
      </div>
      <Textblock name="Beschreibung" rows={5} wert={wert.text} onWert={(text) => aendere({ text })} />
      <Schalter
        an={wert.mitProtokoll}
        onAn={(mitProtokoll) => {
          aendere({ mitProtokoll });
          onAuffrischen();
        }}
      >
        Protokoll mitschicken
      </Schalter>
      <p>Das geht mit:</p>
      <dl className="qd-angaben">
        <dt>Fassung</dt>
        <dd>{u.fassung}</dd>
        <dt>System</dt>
        <dd>{u.system}</dd>
        <dt>Postfächer</dt>
        <dd>{u.postfaecher}</dd>
      </dl>
      {wert.mitProtokoll && (
        <pre className="qd-auszug" tabIndex={0} aria-label="Protokoll">
          {u.protokoll || "Das Protokoll ist leer."}
        </pre>
      )}
      {fehler && <p className="qd-fehlertext">{fehler}</p>}
      {vorgang && (
        <Leiste
          symbol="check-circle"
          tat={
            <Knopf klein onClick={() => oeffneLink(vorgang.url)}>
              Ansehen
            </Knopf>
          }
        >
          Danke, die Rückmeldung ist angekommen.{vorgang.nummer !== 0 && ` Vorgang ${vorgang.nummer}`}
        </Leiste>
      )}
      <div className="qd-knopfreihe">
        <Knopf art="haupt" onClick={sende}>
          Rückmeldung senden
        </Knopf>
      </div>
    </>
  );
}
