import { useEffect, useRef, useState, type ReactNode, type RefObject } from "react";
import { holeListe } from "../../grund/platz";
import { useSpeicher } from "../../grund/speicher";
import { findeGezeigtes, reicheWeiter } from "../../grund/tasten";
import { useTasten, type Aktionen } from "../../teile/aktionen";
import { Auswahl, Feld, Schalter, Textfeld } from "../../teile/Feld";
import { Fristfeld } from "../../teile/Fristfeld";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import type { Suchbereich } from "../../typen";
import { zeige } from "../../zustand/weg";
import {
  aendereSuche,
  filtert,
  OHNE_FILTER,
  schliesseSuche,
  suche,
  sucheJetzt,
  type Suchfilter,
} from "../post/suche";
import "../../teile/Feld.css";
import "../../teile/Suchfeld.css";

const BEREICHE: [Suchbereich, string][] = [
  ["ordner", "Ordner"],
  ["postfach", "Postfach"],
  ["alles", "Alle Postfächer"],
];

const AKTIONEN: Aktionen<RefObject<HTMLInputElement | null>> = [
  {
    name: "suchen",
    text: "Suchen",
    symbol: "magnifying-glass",
    taste: "Strg+F",
    tu: (feld) => {
      feld.current?.focus();
      feld.current?.select();
    },
  },
];

export function Suchfeld() {
  const { text, bereich, filter } = useSpeicher(suche);
  const [filterAuf, setFilterAuf] = useState(false);
  const feld = useRef<HTMLInputElement>(null);
  const kasten = useRef<HTMLDivElement>(null);

  useTasten(AKTIONEN, feld);

  useEffect(() => {
    if (!filterAuf) return;
    const daneben = (e: Event) => {
      if (!kasten.current?.contains(e.target as Node)) setFilterAuf(false);
    };
    addEventListener("pointerdown", daneben);
    return () => removeEventListener("pointerdown", daneben);
  }, [filterAuf]);

  const aendere = (neu: Parameters<typeof aendereSuche>[0]) => {
    zeige("mail");
    aendereSuche(neu);
    holeListe();
  };
  const sucheIn = (bereich: Suchbereich) => (text || filtert(filter) ? aendere : aendereSuche)({ bereich });

  return (
    <div
      ref={kasten}
      className="qd-feldkasten qd-suchfeld"
      role="search"
      onKeyDown={(e) => {
        if (e.key !== "Escape") return;
        if (filterAuf) {
          setFilterAuf(false);
          feld.current?.focus();
        } else {
          schliesseSuche();
          feld.current?.blur();
        }
      }}
    >
      <Ikone name="magnifying-glass" />
      <input
        ref={feld}
        value={text}
        placeholder="Nachrichten suchen"
        aria-label="Nachrichten suchen"
        title="Strg+F"
        onChange={(e) => aendere({ text: e.target.value })}
        onKeyDown={(e) => {
          if (e.key === "Enter") {
            void sucheJetzt();
            holeListe();
          }
          const treffer = findeGezeigtes(".qd-haupt-inhalt .qd-liste");
          if (e.key === "ArrowDown" && treffer) reicheWeiter(e.nativeEvent, treffer);
        }}
      />
      {(text || filtert(filter)) && <Symbolknopf symbol="x" titel="Suche beenden" onClick={schliesseSuche} />}
      <select
        aria-label="Suchbereich"
        value={bereich}
        onChange={(e) => sucheIn(e.target.value as Suchbereich)}
      >
        {BEREICHE.map(([wert, name]) => (
          <option key={wert} value={wert}>
            {name}
          </option>
        ))}
      </select>
      <Symbolknopf
        symbol="sliders-horizontal"
        titel="Suche eingrenzen"
        an={filterAuf || filtert(filter)}
        aria-expanded={filterAuf}
        onClick={() => setFilterAuf(!filterAuf)}
      />
      {filterAuf && (
        <Filter
          filter={filter}
          aendere={(neu) => aendere({ filter: { ...filter, ...neu } })}
          bereich={<Auswahl name="Suchbereich" wert={bereich} wahl={BEREICHE} onWert={sucheIn} />}
        />
      )}
    </div>
  );
}

function Filter({
  filter,
  aendere,
  bereich,
}: {
  filter: Suchfilter;
  aendere: (neu: Partial<Suchfilter>) => void;
  /** Stands here where the field has no room for it. */
  bereich: ReactNode;
}) {
  const kasten = useRef<HTMLDivElement>(null);
  useEffect(() => kasten.current?.querySelector("input")?.focus(), []);
  return (
    <div ref={kasten} className="qd-suchfilter">
      <div className="qd-suchfilter-breit qd-suchfilter-bereich">{bereich}</div>
      <Feld name="Von">
        {(id) => (
          <Fristfeld vergangen id={id} name="Von" wert={filter.von} onWert={(von) => aendere({ von })} />
        )}
      </Feld>
      <Feld name="Bis">
        {(id) => (
          <Fristfeld vergangen id={id} name="Bis" wert={filter.bis} onWert={(bis) => aendere({ bis })} />
        )}
      </Feld>
      <div className="qd-suchfilter-breit">
        <Textfeld
          name="Absender"
          placeholder="Adresse"
          wert={filter.absender}
          onWert={(absender) => aendere({ absender })}
        />
      </div>
      <div className="qd-suchfilter-breit">
        <Schalter an={filter.nurAnhang} onAn={(nurAnhang) => aendere({ nurAnhang })}>
          Mit Anhang
        </Schalter>
        <Schalter an={filter.nurBetreff} onAn={(nurBetreff) => aendere({ nurBetreff })}>
          Nur im Betreff
        </Schalter>
        <Schalter an={filter.nachDatum} onAn={(nachDatum) => aendere({ nachDatum })}>
          Neueste zuerst
        </Schalter>
      </div>
      <div className="qd-suchfilter-breit qd-suchfilter-fuss">
        <Knopf klein art="leise" disabled={!filtert(filter)} onClick={() => aendere(OHNE_FILTER)}>
          Zurücksetzen
        </Knopf>
      </div>
    </div>
  );
}
