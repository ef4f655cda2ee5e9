import { Knopf } from "../../teile/Knopf";
import { kopiere } from "../../teile/kopieren";
import "./Hilfe.css";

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
