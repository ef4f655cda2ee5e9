import { useEffect } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { teil } from "../../teile/teil";
import { chat, offen, starteTakt, zeigeAssistent } from "./gespraech";
import { meldeHintergrund } from "./hintergrund";
import "./Assistent.css";

const Tafel = teil(() => import("./Tafel"), "Tafel");

/** The place of the assistant at the right edge. */
export function Assistent() {
  const an = useSpeicher(offen);
  useEffect(starteTakt, []);
  useEffect(meldeHintergrund, []);
  return an && <Tafel />;
}

/** Opens and closes the panel, and says when the assistant waits for a yes. */
export function Assistentenknopf() {
  const an = useSpeicher(offen);
  const fragt = useSpeicher(chat, (c) => Boolean(c.stand?.fragende.length));
  return (
    <button
      type="button"
      className={klassen("qd-assistentenknopf", an && "qd-an")}
      aria-pressed={an}
      title={fragt ? "Vemra wartet auf eine Freigabe (Strg+J)" : "Vemra (Strg+J)"}
      onClick={() => zeigeAssistent(!an)}
    >
      <Ikone name="chat-teardrop-text" gefuellt={an} />
      <span>Vemra</span>
      {fragt && !an && <i className="qd-punkt" />}
    </button>
  );
}
