import { useEffect, useRef, useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { aufzaehlung, mehrzahl } from "../../grund/text";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import { hinweise, hinweiszeilen, schliesseHinweis, type Hinweis } from "../../zustand/hinweise";
import { Angefangenes } from "./Angefangenes";

/** Below all that the window shows, so that nothing moves when one comes or goes. */
export function Hinweisleiste() {
  const offene = hinweiszeilen(useSpeicher(hinweise));
  const [alle, setAlle] = useState(false);
  const ort = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Messages in the corner stand above it.
    const messe = new ResizeObserver(([e]) =>
      document.documentElement.style.setProperty("--qd-unten", `${e!.borderBoxSize[0]!.blockSize}px`),
    );
    messe.observe(ort.current!);
    return () => messe.disconnect();
  }, []);
  // Many at once leave the mail its place.
  const viele = offene.length > HOECHSTENS;
  const rest = offene.length - HOECHSTENS + 1;
  return (
    <div ref={ort} className="qd-hinweise" role="status">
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
