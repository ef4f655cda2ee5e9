import { useEffect } from "react";
import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { klassen, mehrzahl, zahl } from "../../grund/text";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { frage } from "../../teile/Dialog";
import { Ikone } from "../../teile/Ikone";
import { Knopf } from "../../teile/Knopf";
import { Listenkopf } from "../../teile/Listenkopf";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe, Leer } from "../../teile/Zustand";
import type { Ausgangsauftrag } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { ladePostausgang, postausgang } from "./auftraege";
import "./Postausgang.css";

async function tu(was: () => Promise<unknown>): Promise<void> {
  try {
    await was();
  } catch (e) {
    meldeFehler(e);
  }
  await ladePostausgang();
}

async function sendeJetzt(): Promise<void> {
  const marken = () => postausgang.lies().auftraege?.map((a) => a.marke) ?? [];
  const vorher = marken();
  const n = await befehle.postausgang_anstossen();
  await ladePostausgang();
  if (n)
    melde(
      `${mehrzahl(n, "Nachricht oder Änderung ist", "Nachrichten oder Änderungen sind")} hinausgegangen.`,
    );
  // What was on its way when the button was pressed isn't counted, and the user sees that it has gone.
  else if (vorher.every((marke) => marken().includes(marke))) melde("Gerade ging nichts hinaus.");
}

/** What is lost with a job. One that changes no message is a message itself, sent or saved. */
function folge(a: Ausgangsauftrag): { titel: string; text: string } {
  if (a.an)
    return {
      titel: `„${a.betreff}“ verwerfen?`,
      text: a.vielleichtGesendet
        ? "Vielleicht ging die Nachricht schon hinaus: Dann steht sie bald bei den gesendeten. Sonst wird sie nicht gesendet und ist danach weg."
        : a.versuche
          ? "Die Nachricht wird nicht gesendet und steht danach bei den Entwürfen, wie sie zuletzt war."
          : "Die Nachricht wird nicht gesendet und ist danach weg. Gibt es davon noch einen früher gespeicherten Entwurf, steht er dann wieder bei den Entwürfen.",
    };
  if (!a.nachricht)
    return {
      titel: a.text ? `Entwurf „${a.text}“ verwerfen?` : "Entwurf verwerfen?",
      text: "Was du geschrieben hast, liegt noch nicht beim Anbieter und ist danach weg. Gibt es davon noch eine früher gespeicherte Fassung, steht sie dann wieder bei den Entwürfen.",
    };
  return {
    titel: "Auftrag verwerfen?",
    text: `„${a.betreff}“ erreicht den Anbieter dann nicht. Eine verschobene oder gelöschte Nachricht steht danach wieder, wo sie war.`,
  };
}

async function verwirf(a: Ausgangsauftrag): Promise<void> {
  const antwort = await frage({ ...folge(a), ja: "Verwerfen", gefahr: true });
  if (antwort !== "ja") return;
  await tu(async () => {
    if (!a.an) await befehle.postausgang_verwerfen({ marke: a.marke });
    else if (!(await befehle.auftrag_verwerfen({ marke: a.marke, vielleichtGesendet: a.vielleichtGesendet })))
      melde("Zu spät: Die Nachricht geht gerade hinaus oder ist schon gesendet.", "fehler");
  });
}

export function Postausgang() {
  const { auftraege, fehler } = useSpeicher(postausgang);
  useEffect(() => void ladePostausgang(), []);
  return (
    <div className="qd-postausgang">
      <Listenkopf titel="Postausgang" anzahl={auftraege?.length ? zahl(auftraege.length) : null}>
        {auftraege && auftraege.length > 0 && (
          <Knopf art="leise" symbol="paper-plane-tilt" onClick={() => tu(sendeJetzt)}>
            Jetzt senden
          </Knopf>
        )}
      </Listenkopf>
      <Fehlerleiste text={fehler} onErneut={ladePostausgang} />
      {!auftraege && !fehler && <Gerippe zeilen={4} hoch />}
      {auftraege?.length === 0 && <Leer symbol="paper-plane-tilt">Hier wartet nichts.</Leer>}
      {auftraege && auftraege.length > 0 && (
        <ul>
          {auftraege.map((a) => (
            <Auftrag key={a.marke} a={a} />
          ))}
        </ul>
      )}
    </div>
  );
}

function lage(a: Ausgangsauftrag): string {
  if (a.haengt) return "Angehalten. Von selbst geschieht nichts mehr.";
  if (a.versuche) return `${mehrzahl(a.versuche, "Versuch", "Versuche")}, wird wiederholt`;
  return "wartet";
}

function Auftrag({ a }: { a: Ausgangsauftrag }) {
  const konten = useSpeicher(postfaecher, (p) => p.konten?.length ?? 0);
  return (
    <li className={klassen(a.haengt && "qd-haengt")}>
      <Ikone name={a.haengt ? "warning-circle" : a.an ? "envelope-simple" : "arrows-clockwise"} />
      <div>
        <strong>{a.betreff}</strong>
        {a.an && <span className="qd-postausgang-an">an {a.an}</span>}
        {a.text && <p>{a.text}</p>}
        {a.fehler && <p className="qd-fehlertext">{a.fehler}</p>}
        <small>
          {konten > 1 && `${a.konto} · `}
          <time title={vollesDatum(a.eingereihtMs)}>{kurzzeit(a.eingereihtMs)}</time> · {lage(a)}
        </small>
      </div>
      <div className="qd-knopfreihe">
        {a.versuche > 0 && (
          <Knopf
            klein
            onClick={() => tu(() => befehle.postausgang_erneut({ marke: a.marke, haengt: a.haengt }))}
          >
            Noch einmal versuchen
          </Knopf>
        )}
        <Knopf klein art="leise" onClick={() => verwirf(a)}>
          Verwerfen …
        </Knopf>
      </div>
    </li>
  );
}
