import { useSpeicher } from "../../grund/speicher";
import { zahl } from "../../grund/text";
import { dauer } from "../../grund/zeit";
import { abgleich } from "../../zustand/takte";
import "./Fortschrittszeile.css";

/** What the running sync is doing. The folder counts start again for each account. */
export function Fortschrittszeile() {
  const f = useSpeicher(abgleich, (a) => a.fortschritt);
  if (!f) return null;
  const anteil = f.ordnerGesamt ? Math.min(1, f.ordnerFertig / f.ordnerGesamt) : 0;
  return (
    <div className="qd-fortschritt">
      <div className="qd-fortschritt-balken" style={{ transform: `scaleX(${anteil})` }} />
      <span className="qd-fortschritt-ordner">{f.ordner || "Postfach wird gelesen …"}</span>
      <span>
        {f.ordnerGesamt > 0 && `Ordner ${zahl(f.ordnerFertig)} von ${zahl(f.ordnerGesamt)}`}
        {f.geholt > 0 &&
          ` · ${zahl(f.geholt)}${f.erwartet > f.geholt ? ` von ${zahl(f.erwartet)}` : ""} Nachrichten`}
        {f.restMs !== null && f.restMs > 0 && ` · noch ${dauer(f.restMs)}`}
      </span>
    </div>
  );
}
