import { useSpeicher } from "../../grund/speicher";
import { Ikone } from "../../teile/Ikone";
import { chat } from "./gespraech";
import { werkzeugname } from "./werkzeuge";

/** What the assistant has been told for good: rules first, then what it remembers. */
export function Regeln() {
  const wissen = useSpeicher(chat, (c) => c.stand?.wissen) ?? [];
  const regeln = wissen.filter((w) => w.art === "regel");
  const rest = wissen.filter((w) => w.art !== "regel");
  if (!wissen.length) return <p className="qd-stand">Noch keine Regeln und Erinnerungen.</p>;
  return (
    <div className="qd-stand">
      {[
        { titel: "Regeln", eintraege: regeln },
        { titel: "Erinnerungen", eintraege: rest },
      ].map(
        ({ titel, eintraege }) =>
          eintraege.length > 0 && (
            <section key={titel}>
              <h4>{titel}</h4>
              <ul>
                {eintraege.map((w) => (
                  <li key={w.id} title={w.quelle}>
                    {w.text}
                  </li>
                ))}
              </ul>
            </section>
          ),
      )}
    </div>
  );
}

/** What the assistant does on its own, as it is right now. */
export function Hintergrund() {
  const stand = useSpeicher(chat, (c) => c.stand);
  if (!stand) return null;
  const { aktiv, proaktiv, tageslimit } = stand.einstellungen;
  const offen = stand.aktionen.filter((a) => a.status === "freigabe");
  return (
    <div className="qd-stand">
      <dl>
        <dt>Hintergrundarbeit</dt>
        <dd>{aktiv ? "eingeschaltet" : "ausgeschaltet"}</dd>
        <dt>Eigene Vorschläge</dt>
        <dd>{proaktiv ? "eingeschaltet" : "ausgeschaltet"}</dd>
        <dt>Anfragen heute</dt>
        <dd>
          {stand.aufrufe} von {tageslimit}
        </dd>
        <dt>Stand</dt>
        <dd>{stand.status}</dd>
      </dl>
      {offen.length > 0 && (
        <ul>
          {offen.map((a) => (
            <li key={a.id}>
              <Ikone name="hand-palm" /> Freigabe {a.id} wartet: {werkzeugname(a.werkzeug, a.argumente)}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
