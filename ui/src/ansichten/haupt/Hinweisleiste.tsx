import { useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { mehrzahl } from "../../grund/text";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import { hinweise, schliesseHinweis, type Hinweis } from "../../zustand/hinweise";
import { Angefangenes } from "./Angefangenes";

export function Hinweisleiste() {
  const offene = useSpeicher(hinweise).filter((h) => !h.zu);
  const [alle, setAlle] = useState(false);
  // Many at once leave the mail its place.
  const viele = offene.length > HOECHSTENS;
  const rest = offene.length - HOECHSTENS + 1;
  return (
    <div className="qd-hinweise" role="status">
      <Angefangenes />
      {(viele && !alle ? offene.slice(0, HOECHSTENS - 1) : offene).map((h) => (
        <Zeile key={h.quelle} h={h} />
      ))}
      {viele && (
        <button type="button" className="qd-weitere-hinweise" onClick={() => setAlle(!alle)}>
          {alle ? "Weniger zeigen" : mehrzahl(rest, "weiterer Hinweis", "weitere Hinweise")}
        </button>
      )}
    </div>
  );
}

const HOECHSTENS = 3;

function Zeile({ h }: { h: Hinweis }) {
  const [auf, setAuf] = useState(false);
  return (
    <Leiste
      art="warnung"
      symbol={h.symbol}
      tat={
        <>
          {h.einzelheiten && (
            <Knopf klein art="leise" aria-expanded={auf} onClick={() => setAuf(!auf)}>
              Einzelheiten
            </Knopf>
          )}
          {h.taten.map((t) => (
            <Knopf key={t.text} klein onClick={t.tu}>
              {t.text}
            </Knopf>
          ))}
          <Symbolknopf symbol="x" titel="Hinweis schließen" onClick={() => schliesseHinweis(h.quelle)} />
        </>
      }
    >
      {h.text}
      {auf && <small>{h.einzelheiten}</small>}
    </Leiste>
  );
}
