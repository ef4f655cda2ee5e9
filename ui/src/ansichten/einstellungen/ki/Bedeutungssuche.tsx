import { useState } from "react";
import { befehle } from "../../../befehle";
import { useUnfertig } from "../../../grund/getipptes";
import { useLaden } from "../../../grund/laden";
import { mehrzahl } from "../../../grund/text";
import { Abschnitt } from "../../../teile/Abschnitt";
import { Textfeld } from "../../../teile/Feld";
import { Knopf } from "../../../teile/Knopf";
import { Fragestand, useFrage } from "../../../teile/modell/useFrage";
import { Leiste } from "../../../teile/Zustand";
import type { Modellangaben } from "../../../typenDienste";

/** The model that finds mail by what it means. */
export function Bedeutungssuche({ m, onGeaendert }: { m: Modellangaben; onGeaendert: () => void }) {
  const {
    wert: { modell },
    aendere,
    gesichert,
  } = useUnfertig("einbettungsmodell", { modell: m.einbettModell });
  const frage = useFrage<string>();
  const { wert: weite } = useLaden("reichweite", befehle.modell_reichweite);
  const setze = (neues: string) =>
    frage.stelle(neues ? "Das Modell wird gefragt" : "Wird abgeschaltet", async (ki) => {
      const { verworfen } = await ki.einbett_modell_setzen({ modell: neues });
      if (neues) gesichert();
      onGeaendert();
      return verworfen > 0 ? `${mehrzahl(verworfen, "Eintrag wird", "Einträge werden")} neu berechnet.` : "";
    });
  return (
    <Abschnitt
      titel="Suche nach Bedeutung"
      text="Mit einem Einbettungsmodell am selben Dienst findet die Suche auch Nachrichten, die dasselbe mit anderen Worten sagen. Dafür geht der Anfang jeder Nachricht einmal an diesen Dienst."
    >
      <form
        className="qd-modellfelder"
        onSubmit={(e) => {
          e.preventDefault();
          setze(modell.trim());
        }}
      >
        <Textfeld
          name="Einbettungsmodell"
          wert={modell}
          onWert={(neu) => aendere({ modell: neu })}
          placeholder="bge-m3"
          hinweis={
            m.einbettBreite > 0
              ? "Die Suche nach Bedeutung ist eingerichtet."
              : weite && `Das sind jetzt ${mehrzahl(weite.alle, "Nachricht", "Nachrichten")}, dazu jede neue.`
          }
        />
        <div className="qd-knopfreihe">
          <Knopf
            type="submit"
            disabled={!modell.trim() || modell.trim() === m.einbettModell || frage.wartet !== null}
          >
            Prüfen und speichern
          </Knopf>
          {m.einbettModell && (
            <Knopf art="leise" onClick={() => setze("")}>
              Abschalten
            </Knopf>
          )}
        </div>
      </form>
      <Fragestand frage={frage} />
      {frage.wert && <Leiste symbol="check-circle">{frage.wert}</Leiste>}
      {m.einbettModell && m.einbettRueckstand > 0 && <Rueckstand offen={m.einbettRueckstand} />}
    </Abschnitt>
  );
}

function Rueckstand({ offen }: { offen: number }) {
  const [anfangs, setAnfangs] = useState(offen);
  if (offen > anfangs) setAnfangs(offen);
  return (
    <div className="qd-rueckstand" role="status">
      <progress max={anfangs} value={anfangs - offen} aria-label="Berechnung der Nachrichten" />
      {mehrzahl(offen, "Nachricht wartet", "Nachrichten warten")} noch auf die Berechnung. Bis dahin findet
      die Suche nur Wörter.
    </div>
  );
}
