import {
  useEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { groesse, klassen, mehrzahl } from "../../grund/text";
import { kurzzeit, useHeute, vollesDatum } from "../../grund/zeit";
import { beiNeuem } from "../../neues";
import { dateiikone } from "../../teile/dateiikone";
import { Ikone } from "../../teile/Ikone";
import { Symbolknopf } from "../../teile/Knopf";
import { Liste } from "../../teile/Liste";
import { Fehlerleiste, Gerippe, Leer, Leiste } from "../../teile/Zustand";
import type { Dateieintrag } from "../../typenDienste";
import { fuehrtInOrdner, wegZu } from "./ordner";
import { Vorschau } from "./Vorschau";
import "./Dateiwahl.css";

/** Instead of what was chosen; with Ctrl and a click; with Shift, by one after the other up to there. */
export type Wahlart = "allein" | "dazu" | "weiter";

interface OrdnerinhaltEigenschaften {
  pfad: string;
  /** With the folder that one comes from when it goes up. */
  onPfad: (pfad: string, von: string | null) => void;
  /** The chosen paths. */
  gewaehlt: readonly string[];
  onWahl: (eintrag: Dateieintrag, wie: Wahlart) => void;
  /** Several files can be chosen. */
  mehrere?: boolean;
  /** Double click and Enter on a file or on several entries; a folder opens by itself. */
  onDatei?: (eintrag: Dateieintrag) => void;
  onMenue?: (ereignis: MouseEvent | KeyboardEvent, eintrag: Dateieintrag) => void;
  /** Files are shown, but can't be chosen. */
  nurOrdner?: boolean;
  kopf?: ReactNode;
  /** Nothing else here needs the keys: the list has them in every folder. */
  fokus?: boolean;
}

/** A network drive that doesn't answer keeps the question open for minutes. */
const GEDULD_MS = 4000;

function useLangsam(laedt: boolean, pfad: string): boolean {
  const [langsam, setLangsam] = useState(false);
  useEffect(() => {
    setLangsam(false);
    if (!laedt) return;
    const uhr = setTimeout(() => setLangsam(true), GEDULD_MS);
    return () => clearTimeout(uhr);
  }, [laedt, pfad]);
  return langsam;
}

/** The files of one folder, with the way there above. */
export function Ordnerinhalt(p: OrdnerinhaltEigenschaften) {
  const { pfad, gewaehlt, nurOrdner } = p;
  const { wert, fehler, laedt, neu } = useLaden(pfad, () => befehle.ordner_lesen({ pfad }));
  useEffect(() => beiNeuem("dokumente", neu), [neu]);
  useHeute(); // times of today look different tomorrow
  const [folgt, setFolgt] = useState(false);
  const langsam = useLangsam(laedt || folgt, pfad);
  const an = useMemo(() => new Set(gewaehlt), [gewaehlt]);
  const weg = useMemo(() => wegZu(pfad), [pfad]);
  // Known from the path as well, so that one can leave a folder that doesn't answer.
  const oben = wert ? wert.aufwaerts : (weg.at(-2)?.pfad ?? null);
  // The list is a new one for each folder. Who goes with the keyboard stays in it.
  const mitTasten = useRef(Boolean(p.fokus));
  const gehe = (ziel: string) => {
    mitTasten.current = p.fokus || document.activeElement?.getAttribute("role") === "listbox";
    const stelle = weg.findIndex((o) => o.pfad === ziel);
    p.onPfad(ziel, (stelle >= 0 && weg[stelle + 1]?.pfad) || null);
  };
  const hier = useRef(pfad);
  hier.current = pfad;
  const oeffne = async (e: Dateieintrag) => {
    // Of several, the folders among them are passed over.
    if (gewaehlt.length > 1) return p.onDatei?.(e);
    setFolgt(e.verweis);
    const istOrdner = e.ordner || (await fuehrtInOrdner(e));
    setFolgt(false);
    if (hier.current !== pfad) return; // the user didn't want to wait for it
    if (istOrdner) gehe(e.pfad);
    else p.onDatei?.(e);
  };
  return (
    <div className="qd-ordnerinhalt">
      <div className="qd-pfadleiste">
        <Symbolknopf
          symbol="arrow-up"
          titel="Übergeordneter Ordner"
          disabled={oben === null}
          onClick={() => oben !== null && gehe(oben)}
        />
        <nav aria-label="Pfad">
          {weg.map((o) => (
            <button key={o.pfad} type="button" onClick={() => gehe(o.pfad)}>
              {o.name}
            </button>
          ))}
        </nav>
        <Symbolknopf symbol="arrow-clockwise" titel="Neu lesen" onClick={neu} />
        {p.kopf}
      </div>
      <Fehlerleiste text={fehler} onErneut={neu} />
      {langsam && (
        <Leiste art="warnung">
          Dieser Ordner antwortet noch nicht. Du kannst inzwischen einen anderen wählen.
        </Leiste>
      )}
      {!wert && laedt && <Gerippe zeilen={8} />}
      {wert?.eintraege.length === 0 && <Leer symbol="folder-open">Dieser Ordner ist leer.</Leer>}
      {wert && wert.eintraege.length > 0 && (
        <Liste
          key={pfad}
          ref={(liste) => {
            if (!liste || !mitTasten.current) return;
            mitTasten.current = false;
            liste.focus();
          }}
          name={`Dateien in ${wert.name}`}
          eintraege={wert.eintraege}
          kennung={(e) => e.pfad}
          zeilenhoehe={38}
          gewaehlt={gewaehlt.at(-1) ?? null}
          alleGewaehlten={p.mehrere ? an : undefined}
          onWahl={(e, weiter) => p.onWahl(e, weiter ? "weiter" : "allein")}
          onOeffnen={(e) => void oeffne(e)}
          onMenue={p.onMenue}
          onTaste={(ev) => {
            if (ev.key === "Backspace" && oben !== null) gehe(oben);
          }}
          zeile={(e) => (
            <Zeile
              e={e}
              an={an.has(e.pfad)}
              blass={Boolean(nurOrdner && !e.ordner)}
              onDazu={() => p.onWahl(e, "dazu")}
            />
          )}
        />
      )}
      {wert && (
        <p className="qd-ordnerfuss">
          {wert.gekuerzt
            ? "Hier stehen nur die ersten 5000 Einträge."
            : wert.eintraege.length > 0 && mehrzahl(wert.eintraege.length, "Eintrag", "Einträge")}
        </p>
      )}
    </div>
  );
}

function Zeile({
  e,
  an,
  blass,
  onDazu,
}: {
  e: Dateieintrag;
  an: boolean;
  blass: boolean;
  onDazu: () => void;
}) {
  return (
    <div
      className={klassen("qd-datei", an && "qd-an", blass && "qd-blass")}
      title={e.name}
      onClick={(ev) => {
        if (!ev.ctrlKey && !ev.metaKey) return;
        ev.stopPropagation();
        onDazu();
      }}
      onDoubleClick={(ev) => (ev.ctrlKey || ev.metaKey) && ev.stopPropagation()}
    >
      {e.ordner ? <Ikone name="folder" gefuellt /> : <Vorschau e={e} ikone={dateiikone(e.name)} />}
      <span>{e.name}</span>
      <small>{e.groesse === null || e.verweis ? "" : groesse(e.groesse)}</small>
      <small title={e.geaendert === null ? undefined : vollesDatum(e.geaendert)}>
        {e.geaendert === null ? "" : kurzzeit(e.geaendert)}
      </small>
    </div>
  );
}
