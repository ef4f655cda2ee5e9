import type { ReactNode } from "react";
import "./Listenkopf.css";

/** Over a list, in every view the same: what it shows, how many, and buttons at the right. */
export function Listenkopf({
  titel,
  anzahl,
  genauer,
  children,
}: {
  titel: string;
  anzahl?: string | null;
  /** When the pointer rests on the number. */
  genauer?: string;
  children?: ReactNode;
}) {
  return (
    <header className="qd-listenkopf">
      <h1 title={titel}>{titel}</h1>
      {anzahl && <span title={genauer}>{anzahl}</span>}
      {children && <div>{children}</div>}
    </header>
  );
}
