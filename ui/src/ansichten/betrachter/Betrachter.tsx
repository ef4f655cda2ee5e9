import { lazy, Suspense, useEffect, useMemo, useState, type ReactNode } from "react";
import { fehlertext } from "../../aufruf";
import { useLaden } from "../../grund/laden";
import { dateiikone } from "../../teile/dateiikone";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Ueberlage } from "../../teile/Ueberlage";
import { Gerippe, Leer, Leiste, useVerzoegert } from "../../teile/Zustand";
import type { Warnung } from "../../typenDienste";
import { schliesse, type Quelle } from "./betrachter";
import { Bild } from "./Bild";
import { Film } from "./Film";
import { Mappe } from "./Mappe";
import { Klartext, Schriftstueck } from "./Text";
import { Werkzeugort } from "./Werkzeuge";
import type { Ansicht } from "./zerlegen";
import "./Betrachter.css";

const Pdf = lazy(() => import("./Pdf").then((m) => ({ default: m.Pdf })));

let naechste = 0;

/** Shows one document over the whole window. Esc closes it. */
export function Betrachter({ quelle }: { quelle: Quelle }) {
  const schluessel = useMemo(() => String(++naechste), [quelle]);
  const { wert, fehler } = useLaden(schluessel, quelle.hole);
  const [leiste, setLeiste] = useState<HTMLElement | null>(null);
  // A document that breaks a view of ours is still one that can't be shown.
  const [klage, setKlage] = useState<string | null>(null);
  const [anderswo, setAnderswo] = useState<string | null>(null);
  useEffect(() => {
    setKlage(null);
    setAnderswo(null);
  }, [quelle]);
  const oeffneAnderswo = () =>
    quelle.sonst!.tu().then(
      () => setAnderswo(null),
      (e: unknown) => setAnderswo(fehlertext(e)),
    );
  const grund = klage ?? fehler;
  const langsam = useVerzoegert(!wert && !grund);
  return (
    <Ueberlage name={quelle.name} klasse="qd-betrachter" onSchliessen={schliesse}>
      <header>
        <Ikone name={dateiikone(quelle.name)} />
        <h2 title={quelle.name}>{quelle.name}</h2>
        <div className="qd-betrachter-werkzeuge" ref={setLeiste} />
        {quelle.sonst && !grund && (
          <Symbolknopf symbol="arrow-square-out" titel={quelle.sonst.text} onClick={oeffneAnderswo} />
        )}
        <Symbolknopf symbol="x" titel="Schließen" onClick={schliesse} />
      </header>
      {anderswo && (
        <Leiste
          art="fehler"
          tat={
            quelle.speichere && (
              <Knopf klein onClick={quelle.speichere}>
                Speichern unter …
              </Knopf>
            )
          }
        >
          {anderswo}
        </Leiste>
      )}
      {grund ? (
        <Leer
          symbol="file-x"
          tat={
            quelle.sonst && (
              <Knopf art="haupt" data-fokus onClick={oeffneAnderswo}>
                {quelle.sonst.text}
              </Knopf>
            )
          }
        >
          {grund}
        </Leer>
      ) : wert ? (
        <Werkzeugort.Provider value={leiste}>
          <Warnungen alle={warnungen(wert)} />
          <Suspense fallback={<Gerippe zeilen={12} />}>
            <Inhalt key={schluessel} a={wert} onKlage={setKlage} />
          </Suspense>
        </Werkzeugort.Provider>
      ) : (
        langsam && <Gerippe zeilen={12} />
      )}
    </Ueberlage>
  );
}

function Inhalt({ a, onKlage }: { a: Ansicht; onKlage: (text: string) => void }): ReactNode {
  // The keys belong to the document as soon as it is there.
  useEffect(() => document.querySelector<HTMLElement>(".qd-betrachter [data-fokus]")?.focus(), []);
  switch (a.art) {
    case "text":
      return <Schriftstueck stuecke={a.dokument.stuecke} />;
    case "mappe":
      return <Mappe blaetter={a.mappe.blaetter} />;
    case "klartext":
      return <Klartext {...a.klartext} />;
    case "bild":
      return <Bild name={a.name} bild={a.bild} onKlage={onKlage} />;
    case "pdf":
      return <Pdf daten={a.pdf.daten} onKlage={onKlage} />;
    case "video":
      return <Film video={a.video} onKlage={onKlage} />;
  }
}

function warnungen(a: Ansicht): Warnung[] {
  if (a.art === "text") return a.dokument.warnungen;
  if (a.art === "mappe") return a.mappe.warnungen;
  return a.art === "klartext" ? a.klartext.warnungen : [];
}

function Warnungen({ alle }: { alle: readonly Warnung[] }) {
  if (!alle.length) return null;
  return (
    <ul className="qd-betrachter-warnungen">
      {alle.map((w) => (
        <li key={w.art}>
          <Ikone name={w.art === "makros" ? "shield-warning" : "info"} />
          {w.text}
        </li>
      ))}
    </ul>
  );
}
