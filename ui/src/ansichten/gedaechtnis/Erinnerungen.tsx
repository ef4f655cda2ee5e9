import { memo, useDeferredValue, useMemo, useState } from "react";
import { klassen, zahl } from "../../grund/text";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Ikone } from "../../teile/Ikone";
import { Knopf } from "../../teile/Knopf";
import { Leer } from "../../teile/Zustand";
import type { Gedaechtniseintrag } from "../../typenAssistent";
import { Abschnitt } from "../../teile/Abschnitt";
import { FAECHER, istOffen, merkmale, waehleAus, type Fach } from "./auswahl";
import { Aufgetragenes } from "./Aufgetragenes";
import { Erinnerung } from "./Erinnerung";
import { Falte } from "./Falte";
import type { Gedaechtnis } from "./stand";

/** As many rows are there at first; each step adds more. */
const ZEILEN = 40;

const Liste = memo(function Liste({
  g,
  liste,
  erstesOffen,
}: {
  g: Gedaechtnis;
  liste: readonly Gedaechtniseintrag[];
  /** Until the user opens or closes something. */
  erstesOffen?: boolean;
}) {
  const [wahl, setOffen] = useState<number | null>();
  const offen = wahl === undefined && erstesOffen ? liste[0]?.id : wahl;
  const [bis, setBis] = useState(ZEILEN);
  return (
    <>
      <ul className="qd-fakten">
        {liste.slice(0, bis).map((e) => {
          const an = e.id === offen;
          return (
            <li key={e.id} className={klassen(an && "qd-an", e.gesperrt && "qd-aus")}>
              <button type="button" aria-expanded={an} onClick={() => setOffen(an ? null : e.id)}>
                <span>
                  {e.text || e.schluessel}
                  <small>
                    {e.thema}
                    {merkmale(e).map((m) => (
                      <b key={m.text} className={m.art && `qd-${m.art}`}>
                        {m.text}
                      </b>
                    ))}
                  </small>
                </span>
                <Ikone name={an ? "caret-up" : "caret-down"} />
              </button>
              {an && <Erinnerung g={g} e={e} />}
            </li>
          );
        })}
      </ul>
      {liste.length > bis && (
        <div>
          <Knopf onClick={() => setBis((n) => n + 5 * ZEILEN)}>
            Weitere zeigen ({zahl(liste.length - bis)})
          </Knopf>
        </div>
      )}
    </>
  );
});

/** What the assistant believes. What the user has to decide comes first. */
export function Erinnerungen({
  g,
  fach,
  onFach,
  onSuche,
}: {
  g: Gedaechtnis;
  fach: Fach;
  onFach: (fach: Fach) => void;
  /** Looks for the same in the conversations. */
  onSuche: (frage: string) => void;
}) {
  const [suche, setSuche] = useState("");
  const gesucht = useDeferredValue(suche);
  const alle = g.stand.intelligenz.erinnerungen;
  // At rest what is open stands above only.
  const ruhe = fach === "alle" && !gesucht.trim();
  const offene = useMemo(() => alle.filter(istOffen), [alle]);
  const liste = useMemo(
    () => waehleAus(alle, fach, gesucht).filter((e) => !ruhe || !istOffen(e)),
    [alle, fach, gesucht, ruhe],
  );
  const faecher = useMemo(
    () =>
      FAECHER.map(
        ([f, text, passt]) =>
          [f, g.vollstaendig ? `${text} (${zahl(alle.filter(passt).length)})` : text] as const,
      ),
    [alle, g.vollstaendig],
  );

  if (!alle.length) {
    return (
      <>
        <Leer symbol="brain">
          Zu diesem Thema hat sich Vemra noch nichts gemerkt. Gelernt wird aus dem, was du im Gespräch sagst.
        </Leer>
        <Aufgetragenes g={g} />
      </>
    );
  }
  return (
    <>
      {ruhe && offene.length > 0 && (
        <Abschnitt
          titel={offene.length === 1 ? "Ein Widerspruch" : `${zahl(offene.length)} Widersprüche`}
          text="Hierzu hast du Verschiedenes gesagt. Bis du entscheidest, was stimmt, verlässt sich Vemra auf keines davon."
        >
          <Liste g={g} liste={offene} erstesOffen />
        </Abschnitt>
      )}
      <Abschnitt
        titel="Erinnerungen"
        text="Das hat sich Vemra aus deinen Worten gemerkt. Öffne einen Satz, um zu sehen, wann du das gesagt hast."
      >
        <div className="qd-eingabereihe">
          <Textfeld
            name="Erinnerungen durchsuchen"
            type="search"
            wert={suche}
            onWert={setSuche}
            placeholder="Wort oder Thema"
          />
          <Auswahl name="Zeigen" wert={fach} wahl={faecher} onWert={onFach} />
        </div>
        <Liste key={`${fach} ${gesucht}`} g={g} liste={liste} />
        {!liste.length && !ruhe && <p className="qd-gedaechtnis-neben">Keine Erinnerung passt dazu.</p>}
        {gesucht.trim().length >= 3 && (
          <div>
            <Knopf klein art="leise" symbol="magnifying-glass" onClick={() => onSuche(gesucht.trim())}>
              In den Gesprächen nach „{gesucht.trim()}“ suchen
            </Knopf>
          </div>
        )}
        {ruhe && g.stand.intelligenz.hinweis && (
          <Falte titel="Was Vemra aus deiner letzten Nachricht gelernt hat">
            <p className="qd-gedaechtnis-neben">{g.stand.intelligenz.hinweis}</p>
          </Falte>
        )}
      </Abschnitt>
      {ruhe && <Aufgetragenes g={g} />}
    </>
  );
}
