import { useEffect } from "react";
import { useSpeicher } from "../../grund/speicher";
import { TAG_MS } from "../../grund/zeit";
import { zeigeMenue } from "../../teile/Menue";
import { Symbolknopf } from "../../teile/Knopf";
import { Monat } from "../../teile/Monat";
import { postfaecher } from "../../zustand/postfach";
import { bereich, blick, geheZu } from "./blick";
import { FARBEN, ladeFarben, setzeFarbe, useFarben } from "./farben";
import { useJetzt } from "./jetzt";
import { ausgeblendet, blende } from "./sichtbar";
import { kalenderwoche, tagVon } from "./tage";
import "../../teile/Seitenliste.css";
import "./Kalenderspalte.css";

export function Kalenderspalte() {
  const b = useSpeicher(blick);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const aus = useSpeicher(ausgeblendet);
  const farbe = useFarben();
  const [von, bis] = bereich(b);
  useEffect(() => void ladeFarben().catch(() => undefined), []);
  return (
    <div className="qd-kalenderspalte">
      <Monat
        gewaehlt={b.tag * TAG_MS}
        heute={tagVon(useJetzt()) * TAG_MS}
        bereich={[von * TAG_MS, bis * TAG_MS]}
        wochennummer={(ms) => kalenderwoche(ms / TAG_MS)}
        onWahl={(ms) => void geheZu(ms / TAG_MS)}
      />
      <h2 className="qd-spaltentitel">Kalender</h2>
      <ul>
        {konten?.map(({ adresse, name }) => (
          <li key={adresse} style={{ "--farbe": farbe(adresse) } as React.CSSProperties}>
            <label title={adresse}>
              <input
                type="checkbox"
                checked={!aus.includes(adresse)}
                onChange={(e) => {
                  blende(adresse, e.target.checked);
                  // After a click the keys belong to the calendar again.
                  if (!e.target.matches(":focus-visible")) e.target.blur();
                }}
              />
              <span>{name || adresse}</span>
            </label>
            <Symbolknopf
              symbol="palette"
              titel={`Farbe für ${name || adresse}`}
              onClick={(e) =>
                zeigeMenue(e, [
                  ...FARBEN.map(([f, text]) => ({
                    text,
                    vorne: <span className="qd-farbpunkt" style={{ background: f }} />,
                    an: farbe(adresse) === f,
                    tu: () => void setzeFarbe(adresse, f),
                  })),
                  "trenner",
                  { text: "Ohne eigene Farbe", tu: () => void setzeFarbe(adresse, null) },
                ])
              }
            />
          </li>
        ))}
      </ul>
    </div>
  );
}
