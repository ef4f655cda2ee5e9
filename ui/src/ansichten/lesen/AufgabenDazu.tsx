import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { utcTag } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import "./AufgabenDazu.css";

/** The tasks that came from this message. */
export function AufgabenDazu({ id, konto }: { id: string; konto: string }) {
  const { wert } = useLaden(`${konto}/${id}`, () => befehle.aufgaben_zu_nachricht({ nachricht: id, konto }));
  if (!wert?.length) return null;
  return (
    <section className="qd-block qd-aufgaben-dazu">
      <h2>Aufgaben aus dieser Nachricht</h2>
      <ul>
        {wert.map((a) => (
          <li key={a.id}>
            <Ikone name={a.erledigt ? "check-square" : "square"} />
            <span>{a.titel}</span>
            {a.faelligMs !== null && <time>{utcTag(a.faelligMs)}</time>}
          </li>
        ))}
      </ul>
    </section>
  );
}
