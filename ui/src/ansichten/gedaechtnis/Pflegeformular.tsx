import { useState } from "react";
import { heute } from "../../grund/frist";
import { tagesbeginn } from "../../grund/zeit";
import { Feld, Schalter, Textfeld } from "../../teile/Feld";
import { Fristfeld } from "../../teile/Fristfeld";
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
  const [bis, setBis] = useState(alt.gueltigBis === null ? null : heute(alt.gueltigBis - 1));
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
          gueltigBis: tagesbeginn(bis, 1),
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
        arbeite(sende);
      }}
    >
      <Schalter
        an={wichtig}
        onAn={setWichtig}
        hinweis="Vemra denkt dann bei jeder Antwort daran. Solange etwas angeheftet ist, lässt sich das Gedächtnis zu diesem Thema nicht löschen."
      >
        Anheften
      </Schalter>
      <Feld
        name="Gilt bis einschließlich"
        hinweis="Danach verlässt sich Vemra nicht mehr darauf. Leer: ohne Ende."
      >
        {(id) => <Fristfeld id={id} name="Ende" wert={bis} onWert={setBis} />}
      </Feld>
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
        <Knopf type="submit" klein art="haupt" beschaeftigt={arbeitet}>
          Speichern
        </Knopf>
      </div>
    </form>
  );
}
