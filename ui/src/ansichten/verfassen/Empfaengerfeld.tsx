import {
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from "react";
import { alsEintrag } from "../../grund/namen";
import { fuehreSchritte, schrittfolge } from "../../grund/schritte";
import { klassen, zahl } from "../../grund/text";
import type { BekannteAdresse } from "../../typen";
import {
  adresseVon,
  beschriftung,
  dazu,
  endetAmKomma,
  ergaenzt,
  istAbgeschlossen,
  istAdresse,
  istGemeint,
  nameVon,
  schlageVor,
  zerlege,
} from "./empfaenger";
import "./Empfaengerfeld.css";

/** Recipients that are complete, and what is being typed behind them. */
export interface Empfaenger {
  fest: readonly string[];
  text: string;
}

export function alleEmpfaenger({ fest, text }: Empfaenger): string[] {
  return dazu(fest, zerlege(text));
}

const KEINE: readonly BekannteAdresse[] = [];

/** So many stand there in a moment. The others come when they are asked for. */
const STUECK = 200;

/** Ctrl+Z gives back recipients as well as text. Answers how to change the value from now on. */
function useSchritte(wert: Empfaenger, onWert: (wert: Empfaenger) => void) {
  const ort = useRef<HTMLDivElement>(null);
  const jetzt = useRef({ wert, onWert });
  jetzt.current = { wert, onWert };
  const [{ davor, danach }] = useState(() => ({ davor: [] as Empfaenger[], danach: [] as Empfaenger[] }));
  const setze = (neu: Empfaenger) => {
    jetzt.current.wert = neu; // the next key may come before it is drawn
    jetzt.current.onWert(neu);
  };
  useEffect(() => {
    const gehe = (von: Empfaenger[], nach: Empfaenger[]) => () => {
      const ziel = von.pop();
      if (!ziel) return;
      nach.push(jetzt.current.wert);
      setze(ziel);
    };
    fuehreSchritte(ort.current!, { zurueck: gehe(davor, danach), vor: gehe(danach, davor) });
  }, [davor, danach]);
  const aendere = (neu: Empfaenger, beginnt = true) => {
    if (beginnt) davor.push(jetzt.current.wert);
    danach.length = 0;
    setze(neu);
  };
  return [ort, aendere] as const;
}

interface EmpfaengerfeldEigenschaften {
  name: string;
  wert: Empfaenger;
  onWert: (wert: Empfaenger) => void;
  /** Null as long as they are on their way. */
  adressen: readonly BekannteAdresse[] | null;
  autoFocus?: boolean;
  /** At the end of the line, but before the field for the Tab key: that goes on to the next line. */
  children?: ReactNode;
}

export function Empfaengerfeld({
  name,
  wert,
  onWert,
  adressen: geladene,
  autoFocus,
  children,
}: EmpfaengerfeldEigenschaften) {
  const adressen = geladene ?? KEINE;
  const kennung = useId();
  const eingabe = useRef<HTMLInputElement>(null);
  const [ort, aendere] = useSchritte(wert, onWert);
  const [beginnt] = useState(schrittfolge);
  const [offen, setOffen] = useState(false);
  const [gewaehlte, setStelle] = useState<number | null>(null);
  const [gezeigt, setGezeigt] = useState(STUECK);
  // The last ones: there one writes on.
  const verborgen = Math.max(0, wert.fest.length - gezeigt);
  const vorschlaege = offen ? schlageVor(adressen, wert.text, wert.fest) : [];
  const stelle = gewaehlte ?? (istGemeint(wert.text, vorschlaege[0]) ? 0 : -1);
  const gewaehlt = vorschlaege[stelle];
  /** Taken before there were suggestions. */
  const wartend = useRef<string[]>([]);
  useLayoutEffect(() => {
    if (!geladene || !wartend.current.length) return;
    const fest = wert.fest.map((e) => (wartend.current.includes(e) ? ergaenzt(geladene, e) : e));
    wartend.current = [];
    onWert({ ...wert, fest: dazu([], fest) });
  }, [geladene]);

  const tippe = (text: string, e: Event) => {
    const nimmt = text.endsWith(",")
      ? gewaehlt && endetAmKomma(adressen, gewaehlt, wert.text)
      : text.endsWith(";") && (gewaehlt || !geladene);
    if (nimmt && text.slice(0, -1) === wert.text) return nimmGetipptes();
    setOffen(true);
    setStelle(null);
    const neu = beginnt(e as InputEvent) || !wert.text;
    if (istAbgeschlossen(text)) aendere({ fest: dazu(wert.fest, zerlege(text)), text: "" });
    else aendere({ ...wert, text }, neu);
  };
  const nimm = (neue: string[]) => {
    aendere({ fest: dazu(wert.fest, neue), text: "" });
    setOffen(false);
  };
  /** The highlighted suggestion for it, or else what stands there. */
  const nimmGetipptes = () => {
    const getippte = zerlege(wert.text);
    if (!geladene) wartend.current.push(...getippte);
    nimm(gewaehlt ? [alsEintrag(gewaehlt)] : getippte);
  };
  const entferne = (i: number) => aendere({ ...wert, fest: wert.fest.filter((_, n) => n !== i) });
  /** Back into the text, to correct it. */
  const bearbeite = (i: number) => {
    aendere({
      fest: dazu(
        wert.fest.filter((_, n) => n !== i),
        zerlege(wert.text),
      ),
      text: wert.fest[i]!,
    });
    setOffen(false);
    eingabe.current?.focus();
    // Among many it stands far from where it was.
    requestAnimationFrame(() => eingabe.current?.scrollIntoView?.({ block: "nearest" }));
  };

  const taste = (e: KeyboardEvent) => {
    if (e.ctrlKey || e.metaKey || e.altKey) return;
    if (vorschlaege.length && (e.key === "ArrowDown" || e.key === "ArrowUp")) {
      e.preventDefault();
      const weiter = e.key === "ArrowDown" ? stelle + 1 : Math.max(stelle, 0) - 1;
      setStelle((weiter + vorschlaege.length) % vorschlaege.length);
    } else if (e.key === "Escape" && vorschlaege.length) {
      e.preventDefault(); // the dialogue around it would take the key, too
      e.stopPropagation();
      setOffen(false);
    } else if (e.key === "Enter" || (e.key === "Tab" && !e.shiftKey)) {
      // Enter takes a name or does nothing: the form around it would go out. Tab goes on to the next field.
      if (e.key === "Enter") e.preventDefault();
      if (wert.text.trim()) nimmGetipptes();
    } else if (e.key === "Backspace" && !e.repeat && !wert.text && wert.fest.length) {
      entferne(wert.fest.length - 1); // a key that is held down clears the word only
    }
  };

  return (
    <div ref={ort} className="qd-briefzeile qd-empfaengerfeld">
      <label htmlFor={kennung}>{name}</label>
      {children && <div className="qd-briefzeile-rechts">{children}</div>}
      {/* Scrolled away, the second click of a double one would meet somebody else. */}
      <div
        className="qd-empfaengerfeld-inhalt"
        onClick={() => eingabe.current?.focus({ preventScroll: true })}
      >
        <div className="qd-personen">
          {verborgen > 0 && (
            <button type="button" className="qd-verweis" onClick={() => setGezeigt(gezeigt + STUECK)}>
              {zahl(verborgen)} weitere
            </button>
          )}
          {wert.fest.map(
            (eintrag, i) =>
              i >= verborgen && (
                <span
                  key={eintrag}
                  className={klassen("qd-person", !istAdresse(eintrag) && "qd-person-falsch")}
                  title={istAdresse(eintrag) ? adresseVon(eintrag) : "Das ist keine vollständige Adresse."}
                  onDoubleClick={() => bearbeite(i)}
                >
                  <span>{beschriftung(eintrag, adressen)}</span>
                  <button
                    type="button"
                    tabIndex={-1}
                    aria-label={`${nameVon(eintrag)} entfernen`}
                    onClick={() => entferne(i)}
                  >
                    <i className="ph ph-x" aria-hidden="true" />
                  </button>
                </span>
              ),
          )}
          <input
            ref={eingabe}
            id={kennung}
            className={klassen(!wert.text && "qd-ohne-text")}
            role="combobox"
            aria-expanded={vorschlaege.length > 0}
            aria-controls={`${kennung}-liste`}
            aria-activedescendant={vorschlaege[stelle] ? `${kennung}-${stelle}` : undefined}
            autoComplete="off"
            spellCheck={false}
            autoFocus={autoFocus}
            value={wert.text}
            onChange={(e) => tippe(e.target.value, e.nativeEvent)}
            onPaste={(e) => {
              const text = e.clipboardData.getData("text/plain");
              if (!/[;,\n\t]/.test(text) || !text.includes("@")) return;
              e.preventDefault();
              nimm(zerlege(wert.text + text));
            }}
            onKeyDown={taste}
            onBlur={() => wert.text.trim() && nimm(zerlege(wert.text))}
          />
        </div>
        {vorschlaege.length > 0 && (
          <ul id={`${kennung}-liste`} role="listbox" aria-label="Vorschläge" className="qd-vorschlaege">
            {vorschlaege.map((a, i) => (
              <li
                key={a.email}
                id={`${kennung}-${i}`}
                role="option"
                aria-selected={i === stelle}
                className={klassen(i === stelle && "qd-an")}
                onMouseDown={(e) => {
                  e.preventDefault();
                  nimm([alsEintrag(a)]);
                }}
              >
                <strong>{a.name || a.email}</strong>
                {a.name && <span>{a.email}</span>}
              </li>
            ))}
          </ul>
        )}
      </div>
    </div>
  );
}
