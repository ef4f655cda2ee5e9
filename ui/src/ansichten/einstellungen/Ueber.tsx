import { useEffect } from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { mehrzahl, zahl } from "../../grund/text";
import { Abschnitt } from "../../teile/Abschnitt";
import { Gerippe, Leiste } from "../../teile/Zustand";
import { beiAenderung } from "../../zustand/takte";

const fortschritt = (offen: number) =>
  offen
    ? `entsteht noch — ${mehrzahl(offen, "Nachricht ist", "Nachrichten sind")} noch nicht erfasst`
    : "vollständig";

export function Ueber() {
  const programm = useLaden("ueber", () => Promise.all([befehle.fassung(), befehle.ueber()]));
  const ablage = useLaden("status", () =>
    Promise.all([befehle.status(), befehle.modell_lesen(), befehle.konten()]),
  );
  useEffect(() => beiAenderung(ablage.neu), [ablage.neu]);
  const [s, modell, konten] = ablage.wert ?? [];
  return (
    <>
      <Abschnitt titel="QXV Vemra">
        {programm.fehler && <Leiste art="fehler">{programm.fehler}</Leiste>}
        {programm.wert ? (
          <dl className="qd-angaben">
            <dt>Fassung</dt>
            <dd>{programm.wert[0]}</dd>
            <dt>Herausgeber</dt>
            <dd>{programm.wert[1].herausgeber}</dd>
            <dt>Ordner der Plugins</dt>
            <dd>{programm.wert[1].pluginordner}</dd>
          </dl>
        ) : (
          programm.laedt && <Gerippe zeilen={3} />
        )}
      </Abschnitt>
      <Abschnitt titel="Ablage auf diesem Rechner">
        {ablage.fehler && <Leiste art="fehler">{ablage.fehler}</Leiste>}
        {s && modell && konten && (
          <dl className="qd-angaben">
            <dt>Nachrichten</dt>
            <dd>{zahl(konten.reduce((summe, k) => summe + k.nachrichten, 0))}</dd>
            <dt>Suchindex</dt>
            <dd>{fortschritt(s.volltextOffen)}</dd>
            <dt>Suche nach Bedeutung</dt>
            <dd>{modell.einbettModell ? fortschritt(s.embedBacklog) : "nicht eingerichtet"}</dd>
            <dt>Speicherort</dt>
            <dd>
              {s.storage}
              {s.storage === "Arbeitsspeicher" && (
                <strong className="qd-fehlertext">Änderungen gehen beim Beenden verloren.</strong>
              )}
            </dd>
            <dt>Verschlüsselt</dt>
            <dd>{s.encrypted ? "ja" : "nein"}</dd>
          </dl>
        )}
      </Abschnitt>
    </>
  );
}
