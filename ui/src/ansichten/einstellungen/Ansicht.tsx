import { useState } from "react";
import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { setzeThema, thema, type Thema } from "../../grund/thema";
import { Abschnitt } from "../../teile/Abschnitt";
import { Auswahl, Schalter } from "../../teile/Feld";
import { Ikone } from "../../teile/Ikone";
import type { Kontoangabe } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { dicht } from "../mail/Postzeile";
import { Rueckmeldungen } from "./Rueckmeldungen";
import { useEinstellung } from "./useEinstellung";

const THEMEN: [Thema, string, string][] = [
  ["system", "Wie das System", "desktop"],
  ["light", "Hell", "sun"],
  ["dark", "Dunkel", "moon"],
];

const VORLAUF = [
  [-1, "aus"],
  [0, "zum Beginn"],
  [5, "5 Minuten vorher"],
  [10, "10 Minuten vorher"],
  [15, "15 Minuten vorher"],
  [30, "30 Minuten vorher"],
  [60, "60 Minuten vorher"],
  [1440, "1 Tag vorher"],
] as const;

export function Ansicht() {
  const [wahl, setWahl] = useState(thema);
  const eng = useSpeicher(dicht);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const liest = useEinstellung("liest", befehle.klick_liest, (an) => befehle.klick_liest_setzen({ an }));
  const waehlt = useEinstellung("waehlt", befehle.telefon_waehlt, (an) =>
    befehle.telefon_waehlt_setzen({ an }),
  );
  return (
    <>
      <Abschnitt titel="Farben">
        <div className="qd-themenwahl" role="radiogroup" aria-label="Farben">
          {THEMEN.map(([wert, name, ikone]) => (
            <button
              key={wert}
              type="button"
              role="radio"
              aria-checked={wahl === wert}
              className={klassen(wahl === wert && "qd-an")}
              onClick={() => {
                setzeThema(wert);
                setWahl(wert);
              }}
            >
              <Ikone name={ikone} />
              {name}
            </button>
          ))}
        </div>
      </Abschnitt>
      <Abschnitt titel="Nachrichtenliste">
        <Schalter an={eng} onAn={dicht.setze} hinweis="Zwei Zeilen je Nachricht, ohne Bild.">
          Mehr Nachrichten auf einen Blick
        </Schalter>
      </Abschnitt>
      <Abschnitt titel="Lesen und Anrufen">
        <Schalter an={liest.wert ?? false} disabled={liest.wert === undefined} onAn={liest.aendere}>
          Nachrichten beim Öffnen als gelesen markieren
        </Schalter>
        <Schalter
          an={waehlt.wert ?? false}
          disabled={waehlt.wert === undefined}
          onAn={waehlt.aendere}
          hinweis="Sonst kommt die Nummer in die Zwischenablage."
        >
          Telefonnummern beim Anklicken anrufen
        </Schalter>
      </Abschnitt>
      {konten && konten.length > 0 && (
        <Abschnitt titel="An Termine erinnern">
          {konten.map((k) => (
            <Vorlauf key={k.adresse} konto={k} />
          ))}
        </Abschnitt>
      )}
      <Rueckmeldungen />
    </>
  );
}

function Vorlauf({ konto }: { konto: Kontoangabe }) {
  const { wert, aendere } = useEinstellung(
    konto.adresse,
    () => befehle.erinnerung_vorlauf({ konto: konto.adresse }),
    (minuten) => befehle.erinnerung_einstellen({ konto: konto.adresse, minuten }),
  );
  // A lead time that was set elsewhere stays in the choice.
  const fremd = wert !== undefined && !VORLAUF.some(([m]) => m === wert);
  const auswahl = fremd ? [...VORLAUF, [wert, `${wert} Minuten vorher`] as const] : VORLAUF;
  return (
    <Auswahl
      name={konto.adresse}
      wert={wert ?? -1}
      wahl={auswahl as readonly (readonly [number, string])[]}
      disabled={wert === undefined}
      onWert={aendere}
    />
  );
}
