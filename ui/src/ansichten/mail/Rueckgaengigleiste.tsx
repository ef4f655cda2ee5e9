import { useSpeicher } from "../../grund/speicher";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { frische, nimmZurueck, vergissFrische } from "../post/rueckgaengig";
import "./Rueckgaengigleiste.css";

/** Below the list, where it covers nothing. */
export function Rueckgaengigleiste() {
  const letzter = useSpeicher(frische).at(-1);
  if (!letzter) return null;
  const { was, ziel } = letzter;
  return (
    <div className="qd-rueckgaengig" role="status">
      <span>Nachricht {was === "geloescht" ? "gelöscht" : `${ziel && `nach „${ziel}“ `}verschoben`}</span>
      <Knopf klein art="leise" title="Strg+Z" onClick={() => nimmZurueck(letzter)}>
        Rückgängig
      </Knopf>
      <Symbolknopf symbol="x" titel="Schließen" onClick={vergissFrische} />
    </div>
  );
}
