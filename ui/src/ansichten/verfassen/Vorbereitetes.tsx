import { useEffect, useRef, useState, type ReactNode } from "react";
import { unverdreht } from "../../grund/argumente";
import { Antwortknopf } from "../../teile/Antwortknopf";
import { Leiste } from "../../teile/Zustand";
import "./Vorbereitetes.css";

/**
 * Around a letter that another program has filled in. Its window came unasked, perhaps while the user was writing to
 * somebody else: until he takes it over, no key and no click reaches the letter.
 */
export function Vorbereitetes({
  von,
  uebernommen,
  children,
}: {
  /** As the program calls itself. */
  von: string;
  /** The user has written in it before. */
  uebernommen: boolean;
  children: ReactNode;
}) {
  const [offen, setOffen] = useState(uebernommen);
  const brief = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (offen) brief.current?.querySelector<HTMLElement>(".qd-schreibfeld-text")?.focus();
  }, [offen]);
  return (
    <div className="qd-vorbereitetes">
      <Leiste
        symbol="robot"
        tat={
          !offen && (
            <Antwortknopf klein art="haupt" onClick={() => setOffen(true)}>
              Übernehmen
            </Antwortknopf>
          )
        }
      >
        {von ? `Das Programm „${unverdreht(von)}“` : "Ein anderes Programm"} hat diese Nachricht vorbereitet.
        {!offen && " Übernimm sie, um sie zu ändern oder zu senden."}
      </Leiste>
      <div ref={brief} inert={!offen}>
        {children}
      </div>
    </div>
  );
}
