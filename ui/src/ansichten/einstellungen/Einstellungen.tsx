import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import "../../teile/Seitenliste.css";
import { weg, zeige } from "../haupt/weg";
import { SEITEN } from "./seiten";
import "./Einstellungen.css";

function useSeite() {
  const seite = useSpeicher(weg, (w) => w.seite);
  return SEITEN.find((s) => s.id === seite) ?? SEITEN[0]!;
}

export function Seitenliste() {
  const aktuell = useSeite();
  return (
    <nav className="qd-seitenliste" aria-label="Einstellungen">
      {SEITEN.map((s) => (
        <button
          key={s.id}
          type="button"
          className={klassen(s === aktuell && "qd-an")}
          title={s.titel}
          aria-current={s === aktuell ? "page" : undefined}
          onClick={() => zeige("einstellungen", s.id)}
        >
          <Ikone name={s.ikone} />
          {s.titel}
        </button>
      ))}
    </nav>
  );
}

export function Seiteninhalt() {
  const { id, titel, Seite } = useSeite();
  return (
    <div className="qd-einstellungen" key={id}>
      <div>
        <h1>{titel}</h1>
        <Seite />
      </div>
    </div>
  );
}
