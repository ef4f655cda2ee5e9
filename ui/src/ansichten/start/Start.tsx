import { Verbinden } from "./Verbinden";
import "./Start.css";

/** What the mail view shows while no account is connected. */
export function Start() {
  return (
    <div className="qd-start">
      <div className="qd-start-mitte">
        <h1>Postfach verbinden</h1>
        <p>E-Mails, Kalender, Kontakte, Aufgaben und Notizen liegen danach auch auf diesem Rechner.</p>
        <Verbinden />
      </div>
    </div>
  );
}
