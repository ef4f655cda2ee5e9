import { useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { useRuhig } from "../../grund/ruhe";
import { aufzaehlung, mehrzahl } from "../../grund/text";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import { hinweise, hinweiszeilen, schliesseHinweis, type Hinweis } from "../../zustand/hinweise";
import { Angefangenes } from "./Angefangenes";

export function Hinweisleiste() {
  const jetzige = useSpeicher(hinweise);
  // What the user has closed is gone at once.
  const zu = new Set(jetzige.flatMap((h) => (h.zu ? [h.quelle] : [])));
  const offene = hinweiszeilen(useRuhig(jetzige).filter((h) => !zu.has(h.quelle)));
  const [alle, setAlle] = useState(false);
  // Many at once leave the mail its place.
  const viele = offene.length > HOECHSTENS;
  const rest = offene.length - HOECHSTENS + 1;
  return (
    <div className="qd-hinweise" role="status">
      <Angefangenes />
      {(viele && !alle ? offene.slice(0, HOECHSTENS - 1) : offene).map((zeile) => (
        <Zeile key={zeile[0]!.quelle} zeile={zeile} />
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

function Zeile({ zeile }: { zeile: readonly Hinweis[] }) {
  const [auf, setAuf] = useState(false);
  const h = zeile[0]!;
  const einzelheiten = zeile.flatMap((jeder) => jeder.einzelheiten ?? []).join("\n");
  return (
    <Leiste
      art="warnung"
      symbol={h.symbol}
      tat={
        <>
          {einzelheiten && (
            <Knopf klein art="leise" aria-expanded={auf} onClick={() => setAuf(!auf)}>
              Einzelheiten
            </Knopf>
          )}
          {zeile
            .find((jeder) => jeder.taten.length)
            ?.taten.map((t) => (
              <Knopf key={t.text} klein onClick={t.tu}>
                {t.text}
              </Knopf>
            ))}
          <Symbolknopf
            symbol="x"
            titel="Hinweis schließen"
            onClick={() => zeile.forEach((jeder) => schliesseHinweis(jeder.quelle))}
          />
        </>
      }
    >
      {h.von?.satz(aufzaehlung(zeile.flatMap((jeder) => jeder.von?.konto ?? []))) ?? h.text}
      {auf && <small>{einzelheiten}</small>}
    </Leiste>
  );
}
