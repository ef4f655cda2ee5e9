import { befehle } from "../../befehle";
import { mehrzahl } from "../../grund/text";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { Knopf } from "../../teile/Knopf";
import type { Abschnitt as Teil } from "../../typenAssistent";
import { Abschnitt } from "../einstellungen/Abschnitt";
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
        <details>
          <summary>{mehrzahl(notizen.length, "Notiz", "Notizen")} mit Beleg</summary>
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
        </details>
      )}
    </>
  );
}

/** What has become of the older parts of long conversations, and what the user has told to remember. */
export function Abschnitte({ g }: { g: Gedaechtnis }) {
  const { abschnitte, aufbewahrung, intelligenz } = g.stand;
  const titel = new Map(aufbewahrung.gespraeche.map((x) => [x.id, x.titel]));
  return (
    <>
      <Abschnitt
        titel="Abschnitte"
        text="Wird ein Gespräch lang, liest Vemra statt der ältesten Teile eine Zusammenfassung. Die Nachrichten selbst bleiben, wie sie sind."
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
                {a.gesperrt ? "Wieder verwenden" : "Ausschliessen"}
              </Knopf>
            </header>
            <Inhalt gespraech={g.gespraech} a={a} />
          </article>
        ))}
        {abschnitte.length === 100 && <p className="qd-gedaechtnis-neben">Das sind die neuesten 100.</p>}
      </Abschnitt>
      {intelligenz.manuell.length > 0 && (
        <Abschnitt
          titel="Ausdrücklich gemerkt"
          text="Regeln und Erinnerungen, die du aufgetragen hast, mit allen Änderungen. Neue Regeln sagst du Vemra im Gespräch."
        >
          <ul className="qd-fundstellen">
            {intelligenz.manuell.map((m) => (
              <li key={m.version}>
                <p>{m.text}</p>
                <footer>
                  {m.art === "regel" ? "Regel" : "Erinnerung"} {m.vorgang} · {m.quelle} ·{" "}
                  <time title={vollesDatum(m.zeit)}>{kurzzeit(m.zeit)}</time>
                </footer>
              </li>
            ))}
          </ul>
        </Abschnitt>
      )}
    </>
  );
}
