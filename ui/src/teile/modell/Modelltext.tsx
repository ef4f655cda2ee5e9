import { Knopf } from "../Knopf";
import { kopiere } from "../kopieren";
import "./Modell.css";

/** What a model has written, to be taken elsewhere. */
export function Modelltext({ text }: { text: string }) {
  return (
    <div className="qd-hilfe-text">
      <p>{text}</p>
      <Knopf klein symbol="copy" onClick={() => kopiere(text, "Kopiert.")}>
        Kopieren
      </Knopf>
    </div>
  );
}
