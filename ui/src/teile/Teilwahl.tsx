import { useRef } from "react";
import { Symbolknopf } from "./Knopf";
import "./Teilwahl.css";

/** Goes through a text that is too long to be shown at once. */
export function Teilwahl({
  teil,
  teile,
  onTeil,
}: {
  /** From 0 on. */
  teil: number;
  teile: number;
  onTeil: (teil: number) => Promise<void>;
}) {
  const leiste = useRef<HTMLDivElement>(null);
  if (teile === 1) return null;
  const gehe = async (neu: number) => {
    await onTeil(neu);
    leiste.current?.parentElement!.scrollIntoView();
  };
  return (
    <div ref={leiste} className="qd-teilwahl" role="group" aria-label="Teile der Nachricht">
      <Symbolknopf
        symbol="caret-left"
        titel="Vorheriger Teil"
        disabled={teil === 0}
        onClick={() => gehe(teil - 1)}
      />
      <span role="status">
        Lange Nachricht: Teil {teil + 1} von {teile}
      </span>
      <Symbolknopf
        symbol="caret-right"
        titel="Nächster Teil"
        disabled={teil === teile - 1}
        onClick={() => gehe(teil + 1)}
      />
    </div>
  );
}
