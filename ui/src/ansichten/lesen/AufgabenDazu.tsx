import { useEffect } from "react";
import { befehle } from "../../befehle";
import { imHauptfenster } from "../../grund/hauptfenster";
import { useLaden } from "../../grund/laden";
import { klassen } from "../../grund/text";
import { beiAenderung } from "../../zustand/takte";
import { aendere } from "../aufgaben/aufgaben";
import { zeigeAufgabe } from "../aufgaben/ausNachricht";
import { fristtext, heute } from "../../grund/frist";
import { useHeute } from "../../grund/zeit";
import { Haken } from "../aufgaben/Haken";
import "./AufgabenDazu.css";

/** The tasks that came from this message, to tick off right here. */
export function AufgabenDazu({ id, konto }: { id: string; konto: string }) {
  const dazu = useLaden(`${konto}/${id}`, () => befehle.aufgaben_zu_nachricht({ nachricht: id, konto }));
  useEffect(() => beiAenderung(dazu.neu), [dazu.neu]);
  const ab = heute(useHeute());
  if (!dazu.wert?.length) return null;
  return (
    <section className="qd-block qd-aufgaben-dazu">
      <h2>Aufgaben aus dieser Nachricht</h2>
      <ul>
        {dazu.wert.map((a) => (
          <li key={a.id} className={klassen(a.erledigt && "qd-erledigt")}>
            <Haken
              a={a}
              onHaken={async () => {
                const erledigt = !a.erledigt;
                dazu.aendere((alle) => alle.map((x) => (x.id === a.id ? { ...x, erledigt } : x)));
                if (!(await aendere(a, { erledigt }))) dazu.neu();
              }}
            />
            {imHauptfenster() ? (
              <button type="button" title="Aufgabe zeigen" onClick={() => zeigeAufgabe(a.konto, a.id)}>
                {a.titel}
              </button>
            ) : (
              <span>{a.titel}</span>
            )}
            {a.faelligMs !== null && <time>{fristtext(a.faelligMs, ab)}</time>}
          </li>
        ))}
      </ul>
    </section>
  );
}
