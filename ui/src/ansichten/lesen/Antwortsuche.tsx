import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { speicher, useSpeicher } from "../../grund/speicher";
import { kurzzeit } from "../../grund/zeit";
import { oeffneNachricht } from "../../teile/fenster";
import { Ikone } from "../../teile/Ikone";
import { Symbolknopf } from "../../teile/Knopf";
import { namenVon } from "../verfassen/empfaenger";
import "./Antwortsuche.css";

/** The message whose answers are looked for. */
export const antwortsuche = speicher<{ id: string; konto: string } | null>(null);

/** Whether this message has been answered from here, and by which message. */
export function Antwortsuche({ id, konto }: { id: string; konto: string }) {
  const hier = useSpeicher(antwortsuche, (a) => a?.id === id && a.konto === konto);
  return hier && <Ergebnis id={id} konto={konto} onSchliessen={() => antwortsuche.setze(null)} />;
}

function Ergebnis({ id, konto, onSchliessen }: { id: string; konto: string; onSchliessen: () => void }) {
  const { wert, fehler } = useLaden(`${konto}/${id}`, () => befehle.antwort_suchen({ id, konto }));
  return (
    <section className="qd-block qd-antwortsuche">
      <header>
        <strong>Antworten auf diese Nachricht</strong>
        <Symbolknopf symbol="x" titel="Schließen" onClick={onSchliessen} />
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
