import { useSpeicher } from "../../grund/speicher";
import { klassen, zahl } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { alleAnsichten, type Hauptansicht } from "./ansichten";
import { weg, zeige } from "./weg";
import "./Ansichtsleiste.css";

/** The rail at the left edge: goes from one main view to another. */
export function Ansichtsleiste() {
  const ansichten = useSpeicher(alleAnsichten);
  const gezeigt = useSpeicher(weg, (w) => ansichten.find((a) => a.id === w.id));
  const hier = gezeigt?.in ?? gezeigt?.id;
  return (
    <nav className="qd-ansichten" aria-label="Ansichten">
      {ansichten
        .filter((a) => !a.in)
        .map((a) => (
          <Eintrag key={a.id} ansicht={a} an={a.id === hier} />
        ))}
    </nav>
  );
}

const keineZahl = () => 0;

function Eintrag({ ansicht: a, an }: { ansicht: Hauptansicht; an: boolean }) {
  const anzahl = (a.useZahl ?? keineZahl)();
  return (
    <button
      type="button"
      className={klassen("qd-ansicht", an && "qd-an", a.unten && "qd-unten")}
      aria-current={an ? "page" : undefined}
      title={a.taste ? `${a.titel} (${a.taste})` : a.titel}
      onClick={(e) => {
        // Whoever comes with the mouse goes on with the keys of the view.
        if (e.detail) e.currentTarget.blur();
        zeige(a.id);
      }}
    >
      <Ikone name={a.ikone} gefuellt={an} />
      <span>{a.titel}</span>
      {anzahl > 0 && <small>{anzahl > 99 ? "99+" : zahl(anzahl)}</small>}
    </button>
  );
}
