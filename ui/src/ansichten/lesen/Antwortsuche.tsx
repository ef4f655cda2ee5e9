import { useImperativeHandle, useState, type Ref } from "react";
import { befehle } from "../../befehle";
import { oeffneNachricht } from "../../grund/fenster";
import { useLaden } from "../../grund/laden";
import { kurzzeit } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import { Symbolknopf } from "../../teile/Knopf";
import { namenVon } from "../verfassen/empfaenger";
import "./Antwortsuche.css";

/** Whether this message has been answered from here, and by which message. */
export function Antwortsuche({ id, konto, ref }: { id: string; konto: string; ref: Ref<() => void> }) {
  const [offen, setOffen] = useState(false);
  useImperativeHandle(ref, () => () => setOffen(true), []);
  return offen && <Ergebnis id={id} konto={konto} onSchliessen={() => setOffen(false)} />;
}

function Ergebnis({ id, konto, onSchliessen }: { id: string; konto: string; onSchliessen: () => void }) {
  const { wert, fehler } = useLaden(`${konto}/${id}`, () => befehle.antwort_suchen({ id, konto }));
  return (
    <section className="qd-block qd-antwortsuche">
      <header>
        <strong>Antworten auf diese Nachricht</strong>
        <Symbolknopf symbol="x" titel="Schliessen" onClick={onSchliessen} />
      </header>
      {wert?.treffer.map((t) => (
        <button key={t.id} type="button" onClick={() => oeffneNachricht(t.id, konto, t.subject)}>
          <Ikone name={t.woher === "gesendet" ? "paper-plane-tilt" : "user"} />
          <span>{t.subject || "(ohne Betreff)"}</span>
          <small>
            an {namenVon(t.an)} · {t.folderName} · {kurzzeit(t.receivedAt)}
          </small>
        </button>
      ))}
      {wert?.hinweis && <p>{wert.hinweis}</p>}
      {fehler && <p className="qd-fehlertext">{fehler}</p>}
    </section>
  );
}
