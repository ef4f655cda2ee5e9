import { befehle } from "../../befehle";
import { formularplatz } from "../../grund/getipptes";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { mehrzahl } from "../../grund/text";
import { frage } from "../../teile/Dialog";
import { Knopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe } from "../../teile/Zustand";
import type { Verbindung } from "../../typenDienste";
import { Abschnitt } from "../../teile/Abschnitt";
import { neueVerbindung } from "./anbindungen/verbindung";
import { Verbindungsformular, type OffeneVerbindung } from "./anbindungen/Verbindungsformular";
import "./Anbindungen.css";

/** The one that is being edited. */
const offene = formularplatz<OffeneVerbindung | null>(
  "verbindung",
  null,
  (o) => o !== null && JSON.stringify(o.v) !== JSON.stringify(o.gespeichert),
);

/** Connections of the assistant to the systems of the user's company. */
export function Anbindungen() {
  const stand = useLaden("anbindungen", () => befehle.anbindungen_stand());
  const offen = useSpeicher(offene);
  const setOffen = (v: Verbindung) => offene.setze({ v, gespeichert: v });
  const liste = stand.wert?.verbindungen ?? [];

  if (offen) {
    return (
      <Verbindungsformular
        offen={offen}
        onOffen={(neu) => offene.setze((alt) => alt && neu(alt))}
        liste={liste}
        onGespeichert={async () => stand.neu()}
        onSchliessen={() => offene.setze(null)}
      />
    );
  }
  const entferne = async (v: Verbindung) => {
    const antwort = await frage({
      titel: `„${v.name}“ entfernen?`,
      text: "Der Assistent kann das System dann nicht mehr nutzen. Der hinterlegte Schlüssel wird gelöscht.",
      ja: "Entfernen",
      gefahr: true,
    });
    if (antwort !== "ja") return;
    try {
      await befehle.anbindung_entfernen({ kennung: v.kennung });
    } catch (e) {
      meldeFehler(e);
    }
    stand.neu();
  };
  return (
    <Abschnitt
      titel="Eigene Systeme anbinden"
      text="Der Assistent kann in Systemen deiner Firma nachsehen und, wenn du es jeweils bestätigst, dort etwas ändern. Zugangsschlüssel liegen im Schlüsselbund dieses Rechners."
    >
      <Fehlerleiste text={stand.fehler} onErneut={stand.neu} />
      {!stand.wert && stand.laedt && <Gerippe zeilen={3} />}
      {liste.map(({ verbindung: v, klage }) => (
        <div key={v.kennung} className="qd-konto">
          <div>
            <strong>{v.name}</strong>
            {!v.aktiv && <span className="qd-etikett">aus</span>}
            <small>
              {mehrzahl(v.werkzeuge.filter((w) => w.aktiv).length, "Werkzeug", "Werkzeuge")} · {v.basisUrl}
            </small>
            {klage && <small className="qd-fehlertext">{klage}</small>}
          </div>
          <Knopf klein onClick={() => setOffen(v)}>
            Bearbeiten
          </Knopf>
          <Knopf klein onClick={() => entferne(v)}>
            Entfernen …
          </Knopf>
        </div>
      ))}
      <div>
        <Knopf
          symbol="plus"
          onClick={(e) =>
            zeigeMenue(e, [
              {
                text: "Über eine REST-Schnittstelle",
                symbol: "brackets-curly",
                tu: () => setOffen(neueVerbindung("rest")),
              },
              { text: "Über einen MCP-Server", symbol: "plugs", tu: () => setOffen(neueVerbindung("mcp")) },
            ])
          }
        >
          Verbindung hinzufügen
        </Knopf>
      </div>
    </Abschnitt>
  );
}
