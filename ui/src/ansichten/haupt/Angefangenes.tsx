import { useState } from "react";
import { liegengebliebene } from "../../grund/getipptes";
import { useSpeicher } from "../../grund/speicher";
import { frage } from "../../teile/Dialog";
import { Knopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import { angebote, type Angebot } from "../../zustand/angebote";
import { angeboteAus } from "./liegengeblieben";

/** One line for everything that was begun and not finished, however much that is. */
export function Angefangenes() {
  const formulare = useSpeicher(liegengebliebene);
  const alle = [...useSpeicher(angebote), ...angeboteAus(formulare)];
  const [auf, setAuf] = useState(false);
  if (alle.length < 2) return alle.map((a) => <Zeile key={a.schluessel} a={a} />);
  return (
    <>
      <Leiste
        art="warnung"
        symbol="pencil-simple-line"
        tat={
          <Knopf klein aria-expanded={auf} onClick={() => setAuf(!auf)}>
            {auf ? "Weniger zeigen" : "Zeigen"}
          </Knopf>
        }
      >
        {alle.length} angefangene Texte sind noch nicht gesendet oder gespeichert.
      </Leiste>
      {auf && alle.map((a) => <Zeile key={a.schluessel} a={a} />)}
    </>
  );
}

function Zeile({ a }: { a: Angebot }) {
  const verwirf = async () => {
    const antwort = await frage({
      titel: "Endgültig verwerfen?",
      text: `${a.text}. Der Text ist danach nicht mehr da.`,
      ja: "Verwerfen",
      gefahr: true,
    });
    if (antwort === "ja") await a.verwirf();
  };
  return (
    <Leiste
      art="warnung"
      symbol="pencil-simple-line"
      tat={
        <>
          <Knopf klein onClick={a.weiter}>
            Weiterschreiben
          </Knopf>
          <Knopf klein onClick={verwirf}>
            Verwerfen
          </Knopf>
        </>
      }
    >
      {a.text}
    </Leiste>
  );
}
