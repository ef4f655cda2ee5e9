import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { zahl } from "../../grund/text";
import { Gerippe, Leiste } from "../../teile/Zustand";
import { Abschnitt } from "./Abschnitt";

export function Ueber() {
  const programm = useLaden("ueber", () => Promise.all([befehle.fassung(), befehle.ueber()]));
  const ablage = useLaden("status", befehle.status);
  const s = ablage.wert;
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
        {s && (
          <dl className="qd-angaben">
            <dt>Nachrichten</dt>
            <dd>{zahl(s.messageCount)}</dd>
            <dt>Suchindex</dt>
            <dd>
              {s.volltextOffen
                ? `entsteht noch — ${zahl(s.volltextOffen)} Nachrichten fehlen`
                : "vollständig"}
            </dd>
            <dt>Suche nach Bedeutung</dt>
            <dd>
              {s.embedBacklog
                ? `entsteht noch — ${zahl(s.embedBacklog)} Nachrichten fehlen`
                : s.semanticReady
                  ? "vollständig"
                  : "nicht eingerichtet"}
            </dd>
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
