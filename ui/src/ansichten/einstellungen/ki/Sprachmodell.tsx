import { useEffect, useRef } from "react";
import { befehle } from "../../../befehle";
import { useLaden } from "../../../grund/laden";
import { zahl } from "../../../grund/text";
import { Schalter, Textfeld } from "../../../teile/Feld";
import { useGeheimnis, useUnfertig } from "../../../grund/getipptes";
import { Knopf } from "../../../teile/Knopf";
import { melde, meldeFehler } from "../../../teile/Meldungen";
import { Leiste } from "../../../teile/Zustand";
import { ALLGEMEIN } from "../../assistent/gespraech";
import type { Modellangaben, Modellvariante } from "../../../typenDienste";
import { Fragestand, useFrage } from "../../../teile/modell/useFrage";
import { Abschnitt } from "../../../teile/Abschnitt";

const ERKLAERUNG =
  "Ein Sprachmodell fasst Nachrichten zusammen, schreibt Antwortentwürfe und hilft beim Formulieren. QXV Vemra " +
  "spricht mit jedem Dienst, der die Schnittstelle von OpenAI versteht, auch mit einem auf diesem Rechner. " +
  "Was du ihm vorlegst, geht an diesen Dienst.";

const ASSISTENT_BRAUCHT = 8192;

/** What will go to a service by itself, said before it is saved. */
function Reichweite() {
  return (
    <>
      <Zusammenfassungen />
      <Hintergrundarbeit />
    </>
  );
}

function Hintergrundarbeit() {
  const { wert: stand, neu } = useLaden("hintergrund", () => befehle.agent_stand({ gespraech: ALLGEMEIN }));
  if (!stand) return null;
  const { einstellungen } = stand;
  return (
    <Schalter
      an={einstellungen.aktiv}
      onAn={(aktiv) =>
        befehle.agent_einstellen({ einstellungen: { aktiv } }).then(neu, (e: unknown) => meldeFehler(e))
      }
      hinweis={
        einstellungen.aktiv
          ? "Auch der Text neuer E-Mails, Termine, Aufgaben und Notizen geht dann ohne dein Zutun an diesen Dienst."
          : "Der Assistent arbeitet dann nur, wenn du ihn etwas fragst."
      }
    >
      Im Hintergrund arbeiten
    </Schalter>
  );
}

function Zusammenfassungen() {
  const { wert, neu } = useLaden("reichweite", befehle.modell_reichweite);
  if (!wert) return null;
  const { vonSelbst, posteingang } = wert;
  const viele = posteingang === 1 ? "Eine Nachricht" : `${zahl(posteingang)} Nachrichten`;
  return (
    <Schalter
      an={vonSelbst}
      onAn={(an) => befehle.ki_automatisch_setzen({ an }).then(neu, (e: unknown) => meldeFehler(e))}
      hinweis={
        vonSelbst
          ? `${viele} aus deinem Posteingang und jede neue gehen dann ohne dein Zutun an diesen Dienst. Rundschreiben und ausgenommene Absender nicht.`
          : "An diesen Dienst geht dann nur, worum du ihn bittest."
      }
    >
      Nachrichten im Posteingang von selbst zusammenfassen
    </Schalter>
  );
}

/** Endpoint, model and key. Nothing is saved that has not answered. */
export function Sprachmodell({ m, onGeaendert }: { m: Modellangaben; onGeaendert: () => void }) {
  const {
    wert: { url, modell },
    aendere,
    gesichert,
  } = useUnfertig("sprachmodell", { url: m.url, modell: m.modell });
  const [schluessel, setSchluessel] = useGeheimnis("sprachmodell");
  const frage = useFrage<string>();
  const vergleich = useFrage<Modellvariante[]>();
  const gleich = url === m.url && modell === m.modell && !schluessel;
  const speichert = useRef(false);
  speichert.current = frage.wartet !== null && !gleich;
  // That ends the question.
  const verlassen = () => {
    if (speichert.current)
      melde(
        "Das Sprachmodell ist nicht gespeichert: Du hast die Seite vor dem Ende der Prüfung verlassen.",
        "fehler",
      );
  };
  useEffect(() => verlassen, []);
  // A key goes to the service that it was entered for, and to no other.
  const hinterlegt =
    m.hatSchluessel && URL.canParse(url.trim()) && new URL(url.trim()).origin === m.schluesselFuer;

  const setze = (neueUrl: string) => {
    vergleich.raeume(); // it was about the service before
    frage.stelle(neueUrl ? "Das Modell wird gefragt" : "Wird abgeschaltet", async (ki) => {
      await ki.modell_setzen({ url: neueUrl, modell, schluessel: schluessel || null });
      setSchluessel((jetzt) => (jetzt === schluessel ? "" : jetzt));
      gesichert();
      onGeaendert();
      return neueUrl ? "Das Modell antwortet und ist eingerichtet." : "Das Sprachmodell ist abgeschaltet.";
    });
  };
  const entferneSchluessel = () =>
    frage.stelle("Wird entfernt", async (ki) => {
      await ki.modell_schluessel_entfernen();
      onGeaendert();
      return "Der Schlüssel ist entfernt.";
    });
  const denke = async (denken: boolean) => {
    try {
      await befehle.modell_denkmodus_setzen({ denken });
      onGeaendert();
    } catch (e) {
      meldeFehler(e);
    }
  };
  return (
    <Abschnitt titel="Sprachmodell" text={ERKLAERUNG}>
      <form
        className="qd-modellfelder"
        onKeyDown={(e) => {
          // What it then sends to the service by itself stands below the fields, beside the button.
          if (e.key === "Enter" && e.target instanceof HTMLInputElement) e.preventDefault();
        }}
        onSubmit={(e) => {
          e.preventDefault();
          if (url.trim()) setze(url);
        }}
      >
        <Textfeld
          name="Adresse"
          type="url"
          wert={url}
          onWert={(url) => aendere({ url })}
          placeholder="https://…/v1"
          hinweis="Ohne „/chat/completions“ am Ende."
        />
        <Textfeld
          name="Modell"
          wert={modell}
          onWert={(modell) => aendere({ modell })}
          placeholder="qwen3-32b"
        />
        <Textfeld
          name="Schlüssel"
          type="password"
          autoComplete="off"
          wert={schluessel}
          onWert={setSchluessel}
          placeholder={hinterlegt ? "hinterlegt" : "falls der Dienst einen verlangt"}
          hinweis={
            m.hatSchluessel &&
            url.trim() &&
            (hinterlegt
              ? "Leer lassen behält den hinterlegten."
              : `Der hinterlegte ${m.schluesselFuer ? `ist für ${m.schluesselFuer} und ` : ""}geht nicht an diesen Dienst.`)
          }
        />
        {url.trim() && !gleich && <Reichweite />}
        <div className="qd-knopfreihe">
          <Knopf type="submit" art="haupt" disabled={!url.trim() || gleich || frage.wartet !== null}>
            Prüfen und speichern
          </Knopf>
          {m.hatSchluessel && (
            <Knopf art="leise" onClick={entferneSchluessel}>
              Schlüssel entfernen
            </Knopf>
          )}
          {m.bereit && gleich && (
            <>
              <Knopf onClick={() => frage.stelle("Das Modell wird gefragt", (ki) => ki.modell_pruefen())}>
                Prüfen
              </Knopf>
              <Knopf
                onClick={() =>
                  vergleich.stelle("Beide Arten werden nacheinander probiert", (ki) =>
                    ki.modell_vergleichen(),
                  )
                }
              >
                Vergleichen
              </Knopf>
              <Knopf art="leise" onClick={() => setze("")}>
                Abschalten
              </Knopf>
            </>
          )}
        </div>
      </form>
      <Fragestand frage={frage} />
      {frage.wert && <Leiste symbol="check-circle">{frage.wert}</Leiste>}
      {m.bereit && gleich && m.fenster > 0 && m.fenster < ASSISTENT_BRAUCHT && (
        <Leiste art="warnung">
          Dieses Modell fasst {zahl(m.fenster)} Token. Zusammenfassungen und Schreibhilfe gehen damit, der
          Assistent braucht {zahl(ASSISTENT_BRAUCHT)}.
        </Leiste>
      )}
      <Fragestand frage={vergleich} />
      {vergleich.wert && (
        <table className="qd-tabelle">
          <thead>
            <tr>
              <th>Probenachricht</th>
              <th>Dauer</th>
              <th>Token</th>
              <th>Ergebnis</th>
              <th />
            </tr>
          </thead>
          <tbody>
            {vergleich.wert.map((v) => (
              <tr key={v.name}>
                <td>{v.name}</td>
                <td>{(v.dauerMs / 1000).toLocaleString("de-DE", { maximumFractionDigits: 1 })} s</td>
                <td>{zahl(v.eingabeToken + v.ausgabeToken)}</td>
                <td>{v.probe ?? v.fehler}</td>
                <td>
                  {m.denken === v.denken ? (
                    <small>in Gebrauch</small>
                  ) : (
                    <Knopf klein disabled={v.fehler !== null} onClick={() => denke(v.denken)}>
                      So verwenden
                    </Knopf>
                  )}
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </Abschnitt>
  );
}
