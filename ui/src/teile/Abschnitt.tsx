import type { ReactNode } from "react";
import "./Abschnitt.css";

/** A part of a settings page: what it is about, and its controls. */
export function Abschnitt({
  titel,
  text,
  children,
}: {
  titel: string;
  text?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section className="qd-abschnitt">
      <header>
        <h2>{titel}</h2>
        {text && <p>{text}</p>}
      </header>
      <div className="qd-abschnitt-inhalt">{children}</div>
    </section>
  );
}
