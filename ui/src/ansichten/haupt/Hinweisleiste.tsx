import { useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import { hinweise, schliesseHinweis, type Hinweis } from "../../zustand/hinweise";

export function Hinweisleiste() {
  const alle = useSpeicher(hinweise);
  const offene = alle.filter((h) => !h.zu);
  if (!offene.length) return null;
  return (
    <div className="qd-hinweise">
      {offene.map((h) => (
        <Zeile key={h.quelle} h={h} />
      ))}
    </div>
  );
}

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
          <Symbolknopf symbol="x" titel="Hinweis schliessen" onClick={() => schliesseHinweis(h.quelle)} />
        </>
      }
    >
      {h.text}
      {auf && <small>{h.einzelheiten}</small>}
    </Leiste>
  );
}
