import { klassen } from "../../grund/text";
import { Zahlfeld } from "../../teile/Feld";
import { plusMonate, wochentag, type Tag } from "./tage";
import { beschreibe, WOCHENTAGE, type Takt, type Wiederholung } from "./wiederholung";
import { Datumsfeld } from "./Zeitfeld";
import "./Wiederholungsfeld.css";

const TAKTE: readonly (readonly [Takt, string, eins: string, viele: string])[] = [
  ["DAILY", "Täglich", "Tag", "Tage"],
  ["WEEKLY", "Wöchentlich", "Woche", "Wochen"],
  ["MONTHLY", "Monatlich", "Monat", "Monate"],
  ["YEARLY", "Jährlich", "Jahr", "Jahre"],
];

/** How an appointment repeats. A rule that exists can be changed, but not taken away. */
export function Wiederholungsfeld({
  wert,
  onWert,
  beginn,
  muss,
}: {
  wert: Wiederholung | null;
  onWert: (wert: Wiederholung | null) => void;
  beginn: Tag;
  muss: boolean;
}) {
  const waehle = (takt: string) => {
    if (!takt) return onWert(null);
    onWert({
      jede: wert?.jede ?? 1,
      ende: wert?.ende ?? { art: "nie" },
      takt: takt as Takt,
      tage: takt === "WEEKLY" ? [wochentag(beginn)] : [],
    });
  };
  const schalte = (tag: number) => {
    if (!wert) return;
    const tage = wert.tage.includes(tag) ? wert.tage.filter((t) => t !== tag) : [...wert.tage, tag].sort();
    if (tage.length) onWert({ ...wert, tage });
  };
  const ende = wert?.ende;
  return (
    <div className="qd-wiederholung">
      <select
        className="qd-eingabe"
        aria-label="Wiederholung"
        value={wert?.takt ?? ""}
        onChange={(e) => waehle(e.target.value)}
      >
        {!muss && <option value="">Keine Wiederholung</option>}
        {TAKTE.map(([takt, name]) => (
          <option key={takt} value={takt}>
            {name}
          </option>
        ))}
      </select>
      {wert && ende && (
        <>
          <label>
            Abstand:
            <Zahlfeld
              von={1}
              bis={99}
              wert={wert.jede}
              onWert={(jede) => onWert({ ...wert, jede, wochenbeginn: 0 })}
            />
            {TAKTE.find(([t]) => t === wert.takt)![wert.jede === 1 ? 2 : 3]}
          </label>
          {wert.takt === "WEEKLY" && (
            <div className="qd-wochentage" role="group" aria-label="An diesen Tagen">
              {WOCHENTAGE.map(([kurz, lang], i) => (
                <button
                  key={kurz}
                  type="button"
                  className={klassen(wert.tage.includes(i) && "qd-an")}
                  aria-pressed={wert.tage.includes(i)}
                  aria-label={lang}
                  onClick={() => schalte(i)}
                >
                  {kurz}
                </button>
              ))}
            </div>
          )}
          <div className="qd-wiederholung-ende">
            <select
              className="qd-eingabe"
              aria-label="Ende der Wiederholung"
              value={ende.art}
              onChange={(e) => {
                const neu = {
                  nie: { art: "nie" },
                  anzahl: { art: "anzahl", anzahl: 10 },
                  bis: { art: "bis", tag: plusMonate(beginn, 6) },
                } as const;
                onWert({ ...wert, ende: neu[e.target.value as keyof typeof neu] });
              }}
            >
              <option value="nie">ohne Ende</option>
              <option value="anzahl">nach einer Anzahl</option>
              <option value="bis">bis zu einem Tag</option>
            </select>
            {ende.art === "anzahl" && (
              <label>
                <Zahlfeld
                  von={1}
                  bis={999}
                  aria-label="Anzahl der Termine"
                  wert={ende.anzahl}
                  onWert={(anzahl) => onWert({ ...wert, ende: { art: "anzahl", anzahl } })}
                />
                {ende.anzahl === 1 ? "Termin" : "Termine"}
              </label>
            )}
            {ende.art === "bis" && (
              <Datumsfeld
                name="Letzter Tag"
                tag={ende.tag}
                ab={beginn}
                onTag={(tag) => onWert({ ...wert, ende: { art: "bis", tag } })}
              />
            )}
          </div>
          <p>{beschreibe(wert, beginn)}</p>
        </>
      )}
    </div>
  );
}
