import { useSpeicher } from "../../grund/speicher";
import { mehrzahl, zahl } from "../../grund/text";
import { dauer } from "../../grund/zeit";
import { abgleich } from "../../zustand/takte";
import "./Fortschrittszeile.css";

/**
 * What the running sync is doing. It lies in the top bar, so that nothing moves when a
 * sync begins. The folder counts start again for each account.
 */
export function Fortschrittszeile() {
  const f = useSpeicher(abgleich, (a) => a.fortschritt);
  if (!f) return null;
  const anteil = f.ordnerGesamt ? Math.min(1, f.ordnerFertig / f.ordnerGesamt) : 0;
  const angaben = [
    f.ordnerGesamt > 0 && `Ordner ${zahl(f.ordnerFertig)} von ${zahl(f.ordnerGesamt)}`,
    f.geholt > 0 &&
      (f.erwartet > f.geholt
        ? `${zahl(f.geholt)} von ${zahl(f.erwartet)} Nachrichten`
        : mehrzahl(f.geholt, "Nachricht", "Nachrichten")),
    f.restMs !== null && f.restMs > 0 && `noch ${dauer(f.restMs)}`,
  ].filter(Boolean);
  return (
    <>
      <div className="qd-fortschritt" title={`${f.ordner}\n${angaben.join(" · ")}`}>
        <span>{f.ordner ? `Abgleich: „${f.ordner}“` : "Postfach wird gelesen …"}</span>
        {f.restMs !== null && f.restMs > 0 && <span>noch {dauer(f.restMs)}</span>}
      </div>
      <div className="qd-fortschritt-balken" style={{ transform: `scaleX(${anteil})` }} />
    </>
  );
}
