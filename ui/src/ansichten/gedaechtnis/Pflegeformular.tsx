import { useState } from "react";
import { ausDatumsfeld, alsZeitfeld } from "../../grund/zeit";
import { Schalter, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import type { Gedaechtniseintrag, Referenz } from "../../typenAssistent";
import { Falte } from "./Falte";
import { Quellenfelder } from "./Quellenfelder";
import { pflege, tue, type Gedaechtnis } from "./stand";

/** How long a fact holds, how much it matters, and where a company system knows better. */
export function Pflegeformular({ g, e }: { g: Gedaechtnis; e: Gedaechtniseintrag }) {
  const alt = e.pflege;
  const [wichtig, setWichtig] = useState(alt.wichtig);
  // The last day on which it holds.
  const [bis, setBis] = useState(alt.gueltigBis === null ? "" : alsZeitfeld(alt.gueltigBis - 1).slice(0, 10));
  const [tage, setTage] = useState(String(alt.intervallTage));
  const [referenz, setReferenz] = useState<Referenz | null>(alt.referenz);
  const [arbeitet, arbeite] = useArbeit();
  const sende = () =>
    tue(
      g,
      pflege(g, {
        art: "einstellen",
        id: e.id,
        einstellung: {
          wichtig,
          gueltigBis: ausDatumsfeld(bis, 1),
          intervallTage: referenz ? Number(tage) : alt.intervallTage,
          referenz,
        },
      }),
      "Gespeichert.",
    );
  return (
    <form
      className="qd-pflege"
      onSubmit={(ereignis) => {
        ereignis.preventDefault();
        if (!arbeitet) arbeite(sende);
      }}
    >
      <Schalter
        an={wichtig}
        onAn={setWichtig}
        hinweis="Vemra denkt dann bei jeder Antwort daran. Solange etwas angeheftet ist, lässt sich das Gedächtnis zu diesem Thema nicht löschen."
      >
        Anheften
      </Schalter>
      <Textfeld
        name="Gilt bis einschliesslich"
        type="date"
        max="9999-12-30"
        wert={bis}
        onWert={setBis}
        hinweis="Danach verlässt sich Vemra nicht mehr darauf. Leer: ohne Ende."
      />
      <Falte titel="Mit einem Fachsystem vergleichen" offen={referenz !== null}>
        <Quellenfelder referenz={referenz} onReferenz={setReferenz} />
        {referenz && (
          <Textfeld
            name="Prüfung gilt so viele Tage"
            type="number"
            min={1}
            max={3650}
            required
            wert={tage}
            onWert={setTage}
          />
        )}
      </Falte>
      <div>
        <Knopf type="submit" klein art="haupt" disabled={arbeitet}>
          Speichern
        </Knopf>
      </div>
    </form>
  );
}
