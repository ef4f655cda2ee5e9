import { useEffect, useRef, useState } from "react";
import { fehlertext } from "../../aufruf";
import { Knopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import "./Hilfe.css";

interface Stand<T> {
  /** What is being done, while it is: "Antwort wird geschrieben". */
  wartet: string | null;
  wert: T | null;
  fehler: string | null;
}

export interface Frage<T> extends Stand<T> {
  stelle(was: string, hole: () => Promise<T>): void;
  /** Also stops waiting: an answer that comes later is dropped. */
  raeume(): void;
}

/** A question to the language model. The newest one counts; leaving the component drops its answer. */
export function useFrage<T>(): Frage<T> {
  const [stand, setStand] = useState<Stand<T>>({ wartet: null, wert: null, fehler: null });
  const nummer = useRef(0);
  useEffect(() => () => void nummer.current++, []);
  return {
    ...stand,
    stelle(was, hole) {
      const meine = ++nummer.current;
      const fertig = (neu: Partial<Stand<T>>) => {
        if (meine === nummer.current) setStand({ wartet: null, wert: null, fehler: null, ...neu });
      };
      setStand({ wartet: was, wert: null, fehler: null });
      hole().then(
        (wert) => fertig({ wert }),
        (e: unknown) => fertig({ fehler: fehlertext(e) }),
      );
    },
    raeume() {
      nummer.current++;
      setStand({ wartet: null, wert: null, fehler: null });
    },
  };
}

/** Shows that a question is open, for how long, and how it failed. */
export function Fragestand({ frage }: { frage: Frage<unknown> }) {
  if (frage.wartet) return <Wartezeile was={frage.wartet} onAbbrechen={frage.raeume} />;
  return frage.fehler && <Leiste art="fehler">{frage.fehler}</Leiste>;
}

function Wartezeile({ was, onAbbrechen }: { was: string; onAbbrechen: () => void }) {
  const [sekunden, setSekunden] = useState(0);
  useEffect(() => {
    const uhr = setInterval(() => setSekunden((s) => s + 1), 1000);
    return () => clearInterval(uhr);
  }, []);
  return (
    <div className="qd-wartezeile" role="status">
      <i className="ph ph-circle-notch" aria-hidden="true" />
      <span>{was} …</span>
      {sekunden > 2 && <small aria-hidden="true">{sekunden} s</small>}
      <Knopf klein art="leise" onClick={onAbbrechen}>
        Abbrechen
      </Knopf>
    </div>
  );
}
