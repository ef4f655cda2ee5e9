import { useEffect } from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { kurzzeit } from "../../grund/zeit";
import { Knopf } from "../../teile/Knopf";
import type { NachrichtVoll } from "../../typen";
import { beiAenderung } from "../../zustand/takte";
import { uebernimmAntwort } from "../hilfe/antwort";
import "./Vermerk.css";

/** A reply that was prepared for this message but not sent. */
export function Vermerk({ n, konto }: { n: NachrichtVoll; konto: string }) {
  const { wert, neu } = useLaden(`${konto}/${n.id}`, () => befehle.entwurf_vermerk({ id: n.id, konto }));
  // It may be ordered while the message is open, and goes with the answer.
  useEffect(() => beiAenderung(neu), [neu]);
  if (!wert) return null;
  return (
    <section className="qd-block qd-vermerk">
      <header>
        <strong>Vorbereitete Antwort</strong>
        <time>{kurzzeit(wert.wannMs)}</time>
        <Knopf klein onClick={() => uebernimmAntwort(n, konto, wert.betreff, wert.text)}>
          In Antwort übernehmen
        </Knopf>
      </header>
      {wert.betreff && <p>{wert.betreff}</p>}
      <p className="qd-vermerk-text">{wert.text}</p>
    </section>
  );
}
