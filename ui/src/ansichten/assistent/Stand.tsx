import { useSpeicher } from "../../grund/speicher";
import { kurzzeit } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import type { Hintergrundstand } from "./bloecke";
import { chat } from "./gespraech";
import { benenne } from "./protokoll";

/**
 * What the assistant has been told for good: rules first, then what it remembers. `ids`: what an answer was about;
 * nothing comes to it later, but what was forgotten is gone from there, too.
 */
export function Regeln({ ids }: { ids: readonly number[] | null }) {
  const alle = useSpeicher(chat, (c) => c.stand?.wissen) ?? [];
  const wissen = ids ? alle.filter((w) => ids.includes(w.id)) : alle;
  const regeln = wissen.filter((w) => w.art === "regel");
  const rest = wissen.filter((w) => w.art !== "regel");
  if (!wissen.length)
    return (
      <p className="qd-stand">
        {ids?.length ? "Das ist inzwischen vergessen." : "Noch keine Regeln und Erinnerungen."}
      </p>
    );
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

/** What the assistant does on its own: as it was when an answer told it, or right now. */
export function Hintergrund({ damals }: { damals: Hintergrundstand | null }) {
  const stand = useSpeicher(chat, (c) => c.stand);
  if (!stand) return null;
  const { aktiv, proaktiv, tageslimit, aufrufe, steht, getan, offen } = damals ?? {
    ...stand.einstellungen,
    aufrufe: stand.aufrufe,
    steht: stand.hintergrund.steht ?? stand.status,
    getan: [],
    offen: stand.aktionen.filter((a) => a.status === "freigabe").map((a) => ({ ...a, was: "" })),
  };
  return (
    <div className="qd-stand">
      <dl>
        <dt>Hintergrundarbeit</dt>
        <dd>{aktiv ? "eingeschaltet" : "ausgeschaltet"}</dd>
        <dt>Eigene Vorschläge</dt>
        <dd>{proaktiv ? "eingeschaltet" : "ausgeschaltet"}</dd>
        <dt>Anfragen heute</dt>
        <dd>
          {aufrufe} von {tageslimit}
        </dd>
        {steht && (
          <>
            <dt>Stand</dt>
            <dd>{steht}</dd>
          </>
        )}
      </dl>
      {getan.length > 0 && (
        <section>
          <h4>In den letzten 24 Stunden</h4>
          <ul>
            {getan.map((g, i) => (
              <li key={i}>
                {kurzzeit(g.zeit)} · {g.grund && "nicht ausgeführt: "}
                {benenne(g.werkzeug, g.was, g.argumente)}
              </li>
            ))}
          </ul>
        </section>
      )}
      {offen.length > 0 && (
        <ul>
          {offen.map((a) => (
            <li key={a.id}>
              <Ikone name="hand-palm" /> Freigabe {a.id} wartet: {benenne(a.werkzeug, a.was, a.argumente)}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
