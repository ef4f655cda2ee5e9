import { useEffect, useState } from "react";
import { befehle } from "../../befehle";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { Abschnitt } from "../../teile/Abschnitt";
import { frage as frageNach } from "../../teile/Dialog";
import { Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { Fragestand, useFrage } from "../../teile/modell/useFrage";
import type { Gedaechtnistreffer } from "../../typenAssistent";
import { Falte } from "./Falte";
import { Nachlesen } from "./Nachlesen";
import { pflege, tue, type Gedaechtnis } from "./stand";

const wer = (rolle: string) => (rolle === "nutzer" ? "Du" : "Vemra");

function Zeit({ ms }: { ms: number }) {
  return <time title={vollesDatum(ms)}>{kurzzeit(ms)}</time>;
}

function Treffer({ gespraech, t }: { gespraech: number; t: Gedaechtnistreffer }) {
  if (!t.erinnerungen.length && !t.verdichtungen.length && !t.originale.length)
    return <p>Dazu ist nichts gespeichert.</p>;
  return (
    <>
      {t.erinnerungen.length > 0 && (
        <>
          <h3>Erinnerungen</h3>
          <ul className="qd-fundstellen">
            {t.erinnerungen.map((e) => (
              <li key={e.version}>
                <p>{e.text}</p>
                <footer>
                  {e.thema} · <Zeit ms={e.zeit} />
                  {e.widerspruch && <b className="qd-warnung">Widerspruch</b>}
                  <Nachlesen gespraech={gespraech} nachricht={e.beleg} zitat={e.zitat} />
                </footer>
              </li>
            ))}
          </ul>
        </>
      )}
      {t.originale.length > 0 && (
        <>
          <h3>Im Gespräch gesagt</h3>
          <ul className="qd-fundstellen">
            {t.originale.map((o) => (
              <li key={o.nachricht}>
                <p className="qd-fundtext">{o.auszug}</p>
                <footer>
                  {wer(o.rolle)} · <Zeit ms={o.zeit} />
                  <Nachlesen gespraech={gespraech} nachricht={o.nachricht}>
                    Ganz lesen
                  </Nachlesen>
                </footer>
              </li>
            ))}
          </ul>
        </>
      )}
      {t.verdichtungen.length > 0 && (
        <>
          <h3>Zusammenfassungen</h3>
          <ul className="qd-fundstellen">
            {t.verdichtungen.map((v) => (
              <li key={v.id}>
                <p className="qd-fundtext">{v.inhalt?.zusammenfassung ?? "Nicht mehr lesbar."}</p>
                <footer>
                  <Zeit ms={v.zeit} />
                </footer>
              </li>
            ))}
          </ul>
        </>
      )}
    </>
  );
}

/** Finds what was said, not only what was learned from it. */
export function Suche({ g, anfang }: { g: Gedaechtnis; anfang: string }) {
  const { gespraech } = g;
  const [text, setText] = useState(anfang);
  const suche = useFrage<Gedaechtnistreffer>();
  const los = (frage: string) =>
    suche.stelle("Es wird gesucht", () => befehle.agent_gedaechtnis_suchen({ gespraech, frage }));
  useEffect(() => {
    if (anfang) los(anfang);
    // Only when the page was opened with a question.
  }, []);

  const leere = async () => {
    const antwort = await frageNach({
      titel: "Suchverzeichnis neu aufbauen?",
      text: "Bei den nächsten Suchen entsteht es von selbst wieder und kann so lange noch lückenhaft sein. Erinnerungen gehen dabei nicht verloren.",
      ja: "Neu aufbauen",
    });
    if (antwort === "ja") await tue(g, pflege(g, { art: "index_leeren" }), "Das Verzeichnis ist geleert.");
  };
  return (
    <Abschnitt
      titel="Suche"
      text="Findet, was du zu diesem Thema mit Vemra besprochen hast und was sich Vemra davon gemerkt hat."
    >
      <form
        className="qd-eingabereihe"
        onSubmit={(e) => {
          e.preventDefault();
          los(text);
        }}
      >
        <Textfeld
          name="Wonach suchst du?"
          type="search"
          minLength={3}
          maxLength={2000}
          required
          wert={text}
          onWert={setText}
          placeholder="Was haben wir zur Kündigungsfrist gesagt?"
        />
        <Knopf type="submit" art="haupt" disabled={suche.wartet !== null}>
          Suchen
        </Knopf>
      </form>
      <Fragestand frage={suche} />
      {suche.wert && (
        <>
          <p className="qd-gedaechtnis-neben" role="status">
            {suche.wert.suchHinweis}
          </p>
          <Treffer gespraech={gespraech} t={suche.wert} />
        </>
      )}
      <Falte titel="Findet die Suche nicht, was da sein müsste?">
        <p>Dann lass das Verzeichnis, in dem sie nachschlägt, neu aufbauen.</p>
        <div>
          <Knopf klein onClick={leere}>
            Suchverzeichnis neu aufbauen …
          </Knopf>
        </div>
      </Falte>
    </Abschnitt>
  );
}
