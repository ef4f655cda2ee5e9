import { useSpeicher } from "../../grund/speicher";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import { hinweise, schliesseHinweis } from "../../zustand/hinweise";

export function Hinweisleiste() {
  const alle = useSpeicher(hinweise);
  const offene = alle.filter((h) => !h.zu);
  if (!offene.length) return null;
  return (
    <div className="qd-hinweise">
      {offene.map((h) => (
        <Leiste
          key={h.quelle}
          art="warnung"
          tat={
            <>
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
        </Leiste>
      ))}
    </div>
  );
}
