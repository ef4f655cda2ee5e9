import { useEffect } from "react";
import { befehle } from "../../../befehle";
import { useLaden } from "../../../grund/laden";
import { Fehlerleiste, Gerippe } from "../../../teile/Zustand";
import { pruefeModell } from "../../../zustand/modell";
import { Anreden } from "./Anreden";
import { Bedeutungssuche } from "./Bedeutungssuche";
import { Einschaetzungen } from "./Einschaetzungen";
import { Sprachmodell } from "./Sprachmodell";
import { Verbrauch } from "./Verbrauch";
import "./Ki.css";

/** The one place where a language model is set up, and what it may do. */
export function Ki() {
  const { wert: m, fehler, neu } = useLaden("modell", befehle.modell_lesen);
  const unterwegs = fehler !== null || (m?.einbettModell && m.einbettRueckstand > 0);
  useEffect(() => {
    if (!unterwegs) return;
    const uhr = setInterval(neu, 3000);
    return () => clearInterval(uhr);
  }, [unterwegs, neu]);
  if (!m) return fehler ? <Fehlerleiste text={fehler} onErneut={neu} /> : <Gerippe />;
  const geaendert = () => {
    neu();
    pruefeModell();
  };
  return (
    <>
      <Sprachmodell m={m} onGeaendert={geaendert} />
      {m.bereit && <Bedeutungssuche m={m} onGeaendert={neu} />}
      {m.bereit && <Einschaetzungen />}
      <Verbrauch auchLeer={m.bereit} />
      <Anreden />
    </>
  );
}
