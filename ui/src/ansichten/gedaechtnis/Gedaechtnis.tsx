import { useEffect, useMemo, useState } from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { klassen, zahl } from "../../grund/text";
import { beiNeuem } from "../../neues";
import { Auswahl } from "../../teile/Feld";
import { Fehlerleiste, Gerippe } from "../../teile/Zustand";
import { chat } from "../assistent/gespraech";
import { Abschnitte } from "./Abschnitte";
import { Aufbewahrung } from "./Aufbewahrung";
import { istOffen, type Fach } from "./auswahl";
import { Erinnerungen } from "./Erinnerungen";
import { Kontextfenster } from "./Kontextfenster";
import { useGedaechtnis, type Gedaechtnis as G } from "./stand";
import { Suche } from "./Suche";
import { Themen } from "./Themen";
import "./Gedaechtnis.css";

const TEILE = [
  ["erinnerungen", "Erinnerungen"],
  ["suche", "Suche"],
  ["themen", "Themen"],
  ["abschnitte", "Zusammenfassungen"],
  ["aufbewahrung", "Aufbewahrung"],
  ["kontextfenster", "Lernen und Lesen"],
] as const;

function Inhalt({ g }: { g: G }) {
  const [teil, setTeil] = useState<(typeof TEILE)[number][0]>("erinnerungen");
  const [fach, setFach] = useState<Fach>("alle");
  const [gesucht, setGesucht] = useState("");
  const offene = g.stand.intelligenz.erinnerungen.filter(istOffen).length;
  return (
    <>
      <nav className="qd-gedaechtnisteile" aria-label="Teile des Gedächtnisses">
        {TEILE.map(([id, name]) => (
          <button
            key={id}
            type="button"
            className={klassen(id === teil && "qd-an")}
            aria-current={id === teil ? "true" : undefined}
            onClick={(e) => {
              e.currentTarget.scrollIntoView({ block: "nearest", inline: "center" });
              setTeil(id);
              setGesucht("");
            }}
          >
            {name}
            {id === "erinnerungen" && offene > 0 && (
              <b title="Widersprüche, die du klären kannst">{zahl(offene)}</b>
            )}
          </button>
        ))}
      </nav>
      {teil === "erinnerungen" && (
        <Erinnerungen
          g={g}
          fach={fach}
          onFach={setFach}
          onSuche={(frage) => {
            setGesucht(frage);
            setTeil("suche");
          }}
        />
      )}
      {teil === "suche" && <Suche g={g} anfang={gesucht} />}
      {teil === "themen" && <Themen g={g} />}
      {teil === "abschnitte" && <Abschnitte g={g} />}
      {teil === "aufbewahrung" && (
        <Aufbewahrung
          g={g}
          onZeige={(neues) => {
            setFach(neues);
            setTeil("erinnerungen");
          }}
        />
      )}
      {teil === "kontextfenster" && <Kontextfenster g={g} />}
    </>
  );
}

/** What the assistant has learned, why it believes it, and how to make it forget. */
export function Gedaechtnis() {
  const [gespraech, setGespraech] = useState(() => chat.lies().gespraech);
  const gespraeche = useLaden("gespraeche", () => befehle.agent_stand({ gespraech: null }));
  const { wert: stand, fehler, neu, aendere, vollstaendig } = useGedaechtnis(gespraech);
  // The assistant learns from what is said beside the page, once it has answered.
  useEffect(() => {
    let uhr: ReturnType<typeof setTimeout> | undefined;
    const ende = beiNeuem("mitarbeiter", () => {
      clearTimeout(uhr);
      uhr = setTimeout(neu, 500);
    });
    return () => {
      ende();
      clearTimeout(uhr);
    };
  }, [neu]);

  // The same as long as the memory is, so that long lists stay as they are.
  const g = useMemo(
    () => stand && { gespraech, stand, aendere, vollstaendig },
    [gespraech, stand, aendere, vollstaendig],
  );
  const wahl = gespraeche.wert?.gespraeche.map(
    (x) => [x.id, x.archiviert ? `${x.titel} (archiviert)` : x.titel] as const,
  );
  const mit = stand?.aufbewahrung.gespraeche.filter((x) => x.id !== gespraech) ?? [];
  return (
    <>
      <div className="qd-gedaechtniswahl">
        <p>
          Vemra merkt sich, was du im Gespräch sagst. Hier siehst du alles davon. Was nicht stimmt, schließt
          du aus oder sagst Vemra, wie es richtig ist.
        </p>
        <Auswahl
          name="Gespräch"
          wert={gespraech}
          wahl={wahl ?? [[gespraech, "…"]]}
          disabled={!wahl}
          onWert={setGespraech}
          hinweis={
            mit.length > 0 &&
            `Teilt sein Gedächtnis mit ${mit.length > 3 ? `${zahl(mit.length)} anderen Gesprächen` : mit.map((x) => `„${x.titel}“`).join(", ")}.`
          }
        />
      </div>
      <Fehlerleiste text={fehler ?? gespraeche.fehler} onErneut={fehler ? neu : gespraeche.neu} />
      {g ? <Inhalt key={gespraech} g={g} /> : !fehler && <Gerippe />}
    </>
  );
}
