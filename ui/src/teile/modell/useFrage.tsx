import { useEffect, useRef, useState } from "react";
import { klageVon } from "../../aufruf";
import type { Gerufen } from "../../befehle";
import { erklaere, type Erklaert } from "../../grund/gruende";
import { leitung, type Leitung } from "../../leitung";
import { Knopf } from "../Knopf";
import { Erklaerung } from "../Zustand";
import "./Modell.css";

interface Stand<T> {
  /** What is being done, while it is: "Antwort wird geschrieben". */
  wartet: string | null;
  /** What has come of the answer meanwhile. */
  bisher: string;
  wert: T | null;
  fehler: Erklaert | null;
}

export interface Frage<T> extends Stand<T> {
  /** `leise`: what is shown stays until the answer is there. */
  stelle(was: string, hole: (befehle: Gerufen) => Promise<T>, leise?: boolean): void;
  /** Also stops waiting: the call is ended. */
  raeume(): void;
}

const NICHTS = { wartet: null, bisher: "", wert: null, fehler: null };

/** A question to the language model. A newer one ends it, and so does leaving the component. */
export function useFrage<T>(): Frage<T> {
  const [stand, setStand] = useState<Stand<T>>(NICHTS);
  const offen = useRef<Leitung | null>(null);
  const lege = () => {
    offen.current?.lege();
    offen.current = null;
  };
  useEffect(
    () => () => {
      lege();
      // A view that is only hidden comes back without the question.
      setStand((s) => (s.wartet === null ? s : NICHTS));
    },
    [],
  );
  return {
    ...stand,
    stelle(was, hole, leise = false) {
      lege();
      const meine = leitung((bisher) => {
        if (meine === offen.current) setStand((s) => ({ ...s, bisher }));
      });
      offen.current = meine;
      const fertig = (neu: Partial<Stand<T>>) => {
        if (meine !== offen.current) return;
        offen.current = null;
        setStand({ ...NICHTS, ...neu });
      };
      if (!leise) setStand({ ...NICHTS, wartet: was });
      hole(meine.befehle).then(
        (wert) => fertig({ wert }),
        (e: unknown) => fertig({ fehler: erklaere(klageVon(e)) }),
      );
    },
    raeume() {
      lege();
      setStand(NICHTS);
    },
  };
}

/** Shows that a question is open, for how long, what has come of the answer, and how it failed. */
export function Fragestand({ frage, liste }: { frage: Frage<unknown>; liste?: boolean }) {
  if (!frage.wartet) return frage.fehler && <Erklaerung {...frage.fehler} />;
  return (
    <>
      <Wartezeile was={frage.wartet} onAbbrechen={frage.raeume} />
      {frage.bisher &&
        (liste ? (
          <ul>
            {frage.bisher.split("\n").map((zeile, i) => (
              <li key={i}>{zeile}</li>
            ))}
          </ul>
        ) : (
          <p className="qd-bisher">{frage.bisher}</p>
        ))}
    </>
  );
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
      <span>{was}&nbsp;…</span>
      {sekunden > 2 && <small aria-hidden="true">{sekunden} s</small>}
      <Knopf klein art="leise" onClick={onAbbrechen}>
        Abbrechen
      </Knopf>
    </div>
  );
}
