import { useRef, type RefObject } from "react";
import { holeListe } from "../../grund/platz";
import { useSpeicher } from "../../grund/speicher";
import { findeGezeigtes, reicheWeiter } from "../../grund/tasten";
import { useTasten, type Aktionen } from "../../teile/aktionen";
import { Ikone } from "../../teile/Ikone";
import { Symbolknopf } from "../../teile/Knopf";
import type { Bestand } from "./bestand";
import type { Eintrag } from "./fach";
import "../../teile/Feld.css";
import "../../teile/Suchfeld.css";

const AKTIONEN: Aktionen<RefObject<HTMLInputElement | null>> = [
  {
    name: "suchen",
    text: "Suchen",
    symbol: "magnifying-glass",
    taste: "Strg+F",
    tu: (feld) => feld.current?.select(),
  },
];

/** Narrows the list down while the user types. */
export function Bestandssuche<E extends Eintrag>({ name, bestand }: { name: string; bestand: Bestand<E> }) {
  const feld = useRef<HTMLInputElement>(null);
  const text = useSpeicher(bestand.suchtext);
  useTasten(AKTIONEN, feld);
  return (
    <div className="qd-feldkasten qd-suchfeld" role="search">
      <Ikone name="magnifying-glass" />
      <input
        ref={feld}
        aria-label={name}
        placeholder={name}
        title="Strg+F"
        value={text}
        onChange={(e) => {
          bestand.suche(e.target.value);
          holeListe();
        }}
        onKeyDown={(e) => {
          const liste = findeGezeigtes(".qd-rahmen-liste .qd-liste");
          if (e.key === "ArrowDown" && liste) reicheWeiter(e.nativeEvent, liste);
          else if (e.key === "Escape") {
            if (text) bestand.suche("");
            else liste?.focus();
          }
        }}
      />
      {text && <Symbolknopf symbol="x" titel="Suche beenden" onClick={() => bestand.suche("")} />}
    </div>
  );
}
