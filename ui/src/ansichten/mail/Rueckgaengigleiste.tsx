import { useSpeicher } from "../../grund/speicher";
import { mehrzahl } from "../../grund/text";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { frische, nimmFrischeZurueck, vergissFrische, type Schritt } from "../post/rueckgaengig";
import "./Rueckgaengigleiste.css";

/** "3 Nachrichten gelöscht", "2 Nachrichten nach „Archiv“ verschoben" */
function satz(schritte: readonly Schritt[]): string {
  const [erster] = schritte;
  const wie = schritte.every((s) => s.was === "geloescht")
    ? "gelöscht"
    : schritte.every((s) => s.ziel && s.ziel === erster?.ziel)
      ? `nach „${erster?.ziel}“ verschoben`
      : "verschoben";
  return `${mehrzahl(schritte.length, "Nachricht", "Nachrichten")} ${wie}`;
}

/** Below the list, where it covers nothing. */
export function Rueckgaengigleiste() {
  const schritte = useSpeicher(frische);
  if (!schritte.length) return null;
  return (
    <div className="qd-rueckgaengig" role="status">
      <span>{satz(schritte)}</span>
      <Knopf klein art="leise" title="Der letzte Schritt allein: Strg+Z" onClick={nimmFrischeZurueck}>
        Rückgängig
      </Knopf>
      <Symbolknopf symbol="x" titel="Schließen" onClick={vergissFrische} />
    </div>
  );
}
