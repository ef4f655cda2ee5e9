import { entwuerfe, sende } from "./gespraech";
import { useSpeicher } from "../../grund/speicher";
import { chat } from "./gespraech";

const FRAGEN = [
  "Was ist heute wichtig?",
  "Welche Nachrichten warten auf eine Antwort von mir?",
  "Was steht diese Woche an?",
];

/** An empty conversation says what it is good for. */
export function Anfang() {
  const bereit = useSpeicher(chat, (c) => Boolean(c.stand?.modell));
  const schreibt = useSpeicher(entwuerfe, (e) => Boolean(e[chat.lies().gespraech]));
  return (
    <div className="qd-anfang">
      <p>
        Vemra liest deine E-Mails, Termine, Aufgaben und Notizen und bereitet Arbeit vor. Was das Haus
        verlässt, siehst du vorher und gibst es frei.
      </p>
      {bereit && !schreibt && (
        <div className="qd-satzwahl">
          {FRAGEN.map((f) => (
            <button key={f} type="button" onClick={() => void sende(f)}>
              {f}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
