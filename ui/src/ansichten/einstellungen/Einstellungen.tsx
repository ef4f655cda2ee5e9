import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { nenneGanz } from "../../teile/nenneGanz";
import "../../teile/Seitenliste.css";
import { weg, zeige } from "../../zustand/weg";
import { useSeiten } from "./seiten";
import "./Einstellungen.css";

function useSeite() {
  const seiten = useSeiten();
  const seite = useSpeicher(weg, (w) => w.seite);
  return seiten.find((s) => s.id === seite) ?? seiten[0]!;
}

export function Seitenliste() {
  const aktuell = useSeite();
  const seiten = useSeiten();
  return (
    <nav className="qd-seitenliste" aria-label="Einstellungen">
      {seiten.map((s) => (
        <button
          key={s.id}
          type="button"
          className={klassen(s === aktuell && "qd-an")}
          aria-current={s === aktuell ? "page" : undefined}
          onPointerEnter={nenneGanz}
          onClick={() => zeige("einstellungen", s.id)}
        >
          <Ikone name={s.ikone} />
          <span>{s.titel}</span>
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
