import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { ARTEN, blaettere, blick, gehe, geheZu, ueberschrift } from "./blick";
import { useJetzt } from "./jetzt";
import { heute, tagVon } from "./tage";
import "./Kalenderkopf.css";

/** Which days are shown, and how. */
export function Kalenderkopf() {
  const b = useSpeicher(blick);
  const jetzt = useJetzt();
  return (
    <div className="qd-kalenderkopf">
      <Knopf title="Heute (H)" disabled={b.tag === tagVon(jetzt)} onClick={() => geheZu(heute())}>
        Heute
      </Knopf>
      <span className="qd-kalender-blaettern">
        <Symbolknopf symbol="caret-left" titel="Zurück (Bild auf)" onClick={() => void blaettere(-1)} />
        <Symbolknopf symbol="caret-right" titel="Weiter (Bild ab)" onClick={() => void blaettere(1)} />
      </span>
      <h1 aria-live="polite">{ueberschrift(b)}</h1>
      <div className="qd-kalender-arten" role="group" aria-label="Ansicht">
        {ARTEN.map(([art, text]) => (
          <button
            key={art}
            type="button"
            className={klassen(art === b.art && "qd-an")}
            aria-pressed={art === b.art}
            title={`${text} (${text[0]})`}
            onClick={() => void gehe({ art })}
          >
            {text}
          </button>
        ))}
      </div>
    </div>
  );
}
