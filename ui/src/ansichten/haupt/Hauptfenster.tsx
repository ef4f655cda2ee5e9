import { Suspense, useEffect, type ReactNode } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen, zahl } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { beiAenderung, starteHaupttakte } from "../../zustand/takte";
import { ladePostausgang } from "../postausgang/auftraege";
import { ANSICHTEN, type Hauptansicht } from "./ansichten";
import { hueteEntwuerfe } from "./entwuerfe";
import { Hinweisleiste } from "./Hinweisleiste";
import { Kopf, neueNachricht } from "./Kopf";
import { weg, zeige } from "./weg";
import "./Hauptfenster.css";

export function Hauptfenster() {
  const { id } = useSpeicher(weg);
  useEffect(starteHaupttakte, []);
  useEffect(hueteEntwuerfe, []);
  useEffect(() => {
    void ladePostausgang();
    return beiAenderung(() => void ladePostausgang());
  }, []);
  useEffect(() => {
    const taste = (e: KeyboardEvent) => {
      if (!(e.ctrlKey || e.metaKey) || e.shiftKey || e.altKey || e.key.toLowerCase() !== "n") return;
      e.preventDefault();
      neueNachricht();
    };
    addEventListener("keydown", taste);
    return () => removeEventListener("keydown", taste);
  }, []);
  const ansicht = ANSICHTEN.find((a) => a.id === id) ?? ANSICHTEN[0]!;
  const { Spalte, Inhalt } = ansicht;
  return (
    <div className="qd-haupt">
      <Kopf />
      <Hinweisleiste />
      <div className="qd-haupt-mitte">
        <aside className="qd-seite">
          <div className="qd-seite-oben">
            <Suspense>{Spalte && <Spalte />}</Suspense>
          </div>
          <Ansichtenwahl gewaehlt={ansicht.id} />
        </aside>
        <main className="qd-haupt-inhalt">
          <Suspense>
            <Inhalt />
          </Suspense>
        </main>
      </div>
    </div>
  );
}

function Ansichtenwahl({ gewaehlt }: { gewaehlt: string }) {
  return (
    <nav className="qd-ansichten" aria-label="Ansichten">
      {ANSICHTEN.map((a) => (
        <Eintrag key={a.id} ansicht={a} an={a.id === gewaehlt} />
      ))}
    </nav>
  );
}

const immer = () => true;
const keineZahl = () => null;

function Eintrag({ ansicht, an }: { ansicht: Hauptansicht; an: boolean }): ReactNode {
  const sichtbar = (ansicht.useSichtbar ?? immer)();
  const anzahl = (ansicht.useZahl ?? keineZahl)();
  if (!sichtbar && !an) return null;
  return (
    <button
      type="button"
      className={klassen("qd-ansicht", an && "qd-an")}
      aria-current={an ? "page" : undefined}
      onClick={() => zeige(ansicht.id)}
    >
      <Ikone name={ansicht.ikone} gefuellt={an} />
      <span>{ansicht.titel}</span>
      {anzahl !== null && anzahl > 0 && <small>{zahl(anzahl)}</small>}
    </button>
  );
}
