import { Knopf } from "../Knopf";
import { kopiere } from "../kopieren";
import "./Modell.css";

/** What stands in a text of the model, and not in what it was made from. */
export function Pruefbitte({ was }: { was: readonly string[] | undefined }) {
  if (!was?.length) return null;
  return <p className="qd-fehlertext">Bitte diese Angaben prüfen: {was.join(", ")}</p>;
}

/** What a model has written, to be taken elsewhere. */
export function Modelltext({ text, pruefen }: { text: string; pruefen?: readonly string[] | undefined }) {
  return (
    <div className="qd-hilfe-text">
      <Pruefbitte was={pruefen} />
      <p>{text}</p>
      <Knopf klein symbol="copy" onClick={() => kopiere(text, "Kopiert.")}>
        Kopieren
      </Knopf>
    </div>
  );
}
