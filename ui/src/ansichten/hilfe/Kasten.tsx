import type { ReactNode } from "react";
import { zeigeGanz } from "../../grund/zeigen";
import { Symbolknopf } from "../../teile/Knopf";

/** Where the result of a help stands until it is closed. */
export function Kasten({
  titel,
  onSchliessen,
  children,
}: {
  titel: string;
  onSchliessen: () => void;
  children: ReactNode;
}) {
  return (
    <div className="qd-hilfe-kasten" ref={zeigeGanz}>
      <header>
        <h3>{titel}</h3>
        <Symbolknopf symbol="x" titel="Schließen" onClick={onSchliessen} />
      </header>
      {children}
    </div>
  );
}
