import { befehle } from "../../befehle";
import { mehrzahl } from "../../grund/text";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { Abschnitt } from "../../teile/Abschnitt";
import { Knopf } from "../../teile/Knopf";
import type { Abschnitt as Teil } from "../../typenAssistent";
import { Falte } from "./Falte";
import { Nachlesen } from "./Nachlesen";
import { tue, type Gedaechtnis } from "./stand";

const NOTIZ: Record<string, string> = {
  fakt: "Festgehalten",
  entscheidung: "Entschieden",
  offen: "Noch offen",
  widerspruch: "Widersprüchlich",
};

function Inhalt({ gespraech, a }: { gespraech: number; a: Teil }) {
  if (!a.inhalt) return <p>Diese Zusammenfassung ist nicht mehr lesbar.</p>;
  const { zusammenfassung, notizen } = a.inhalt;
  return (
    <>
      <p>{zusammenfassung}</p>
      {notizen.length > 0 && (
        <Falte titel={`${mehrzahl(notizen.length, "Notiz", "Notizen")} mit Beleg`}>
          <ul>
            {notizen.map((n, i) => (
              <li key={i}>
                <b>{NOTIZ[n.art] ?? n.art}:</b> {n.text}
                {n.belege.slice(0, 1).map((b) => (
                  <Nachlesen key={b} gespraech={gespraech} nachricht={b} />
                ))}
              </li>
            ))}
          </ul>
        </Falte>
      )}
    </>
  );
}

/** What has become of the older parts of long conversations. */
export function Abschnitte({ g }: { g: Gedaechtnis }) {
  const { abschnitte, aufbewahrung } = g.stand;
  const titel = new Map(aufbewahrung.gespraeche.map((x) => [x.id, x.titel]));
  return (
    <Abschnitt
      titel="Zusammengefasste Abschnitte"
      text="Wird ein Gespräch lang, liest Vemra von den ältesten Abschnitten nur noch eine Zusammenfassung. Deine Nachrichten selbst bleiben, wie sie sind. Was du hier ausschließt, lässt Vemra beim Antworten weg."
    >
      {!abschnitte.length && <p className="qd-gedaechtnis-neben">Bisher wurde nichts zusammengefasst.</p>}
      {abschnitte.map((a) => (
        <article key={a.id} className={a.gesperrt ? "qd-gedaechtnisteil qd-aus" : "qd-gedaechtnisteil"}>
          <header>
            <b>{titel.get(a.gespraech) ?? "Gespräch"}</b>
            <time title={vollesDatum(a.zeit)}>{kurzzeit(a.zeit)}</time>
            {a.gesperrt && <span className="qd-etikett">Ausgeschlossen</span>}
            <Knopf
              klein
              onClick={() =>
                tue(g, () => befehle.agent_abschnitt_sperren({ id: a.id, gesperrt: !a.gesperrt }))
              }
            >
              {a.gesperrt ? "Wieder verwenden" : "Ausschließen"}
            </Knopf>
          </header>
          <Inhalt gespraech={g.gespraech} a={a} />
        </article>
      ))}
      {abschnitte.length === 100 && <p className="qd-gedaechtnis-neben">Das sind die neuesten 100.</p>}
    </Abschnitt>
  );
}
