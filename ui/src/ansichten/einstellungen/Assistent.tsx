import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { mehrzahl, zahl } from "../../grund/text";
import { mitternacht, TAG_MS } from "../../grund/zeit";
import { Knopf } from "../../teile/Knopf";
import { Fehlerleiste, Gerippe } from "../../teile/Zustand";
import { chat, lade, schlageVor } from "../assistent/gespraech";
import { zeige } from "../haupt/weg";
import { Abschnitt } from "./Abschnitt";

const ZEITRAEUME = [
  [1, "Heute"],
  [7, "7 Tage"],
  [30, "30 Tage"],
] as const;

/** What the assistant and its memory have used. */
async function ladeVerbrauch() {
  const heute = mitternacht(Date.now());
  return Promise.all(
    ZEITRAEUME.map(async ([tage, name]) => {
      const { zeilen } = await befehle.verbrauch({
        abMs: mitternacht(heute - (tage - 1) * TAG_MS + TAG_MS / 2),
      });
      const eigene = zeilen.filter((z) => z.anlass.startsWith("desktop-"));
      return {
        name,
        aufrufe: eigene.reduce((summe, z) => summe + z.aufrufe, 0),
        token: eigene.reduce((summe, z) => summe + z.eingabeToken + z.ausgabeToken, 0),
      };
    }),
  );
}

function Satz({ text, children }: { text: string; children: string }) {
  return <Knopf onClick={() => schlageVor(text)}>{children}</Knopf>;
}

/**
 * How the assistant works, and what that costs. It is changed in the conversation, like everything that it is told:
 * the buttons write the sentence for it, the user sends it.
 */
export function Assistent() {
  const { stand, fehler } = useSpeicher(chat);
  const verbrauch = useLaden(String(stand?.aufrufe), ladeVerbrauch);
  if (!stand) return fehler ? <Fehlerleiste text={fehler} onErneut={lade} /> : <Gerippe />;
  const { aktiv, proaktiv, tageslimit, persoenlichkeit } = stand.einstellungen;
  return (
    <>
      <Abschnitt
        titel="Hintergrundarbeit"
        text="Eingeschaltet prüft Vemra neue E-Mails, Termine, Aufgaben und Notizen nach deinen Regeln. Jede Prüfung fragt das Sprachmodell und kostet. Was das Haus verlässt, gibst immer du frei."
      >
        <dl className="qd-angaben">
          <dt>Hintergrundarbeit</dt>
          <dd>{aktiv ? "eingeschaltet" : "ausgeschaltet"}</dd>
          <dt>Eigene Vorschläge</dt>
          <dd>{proaktiv ? "eingeschaltet" : "ausgeschaltet"}</dd>
        </dl>
        <div className="qd-knopfreihe">
          {aktiv ? (
            <Satz text="Pausiere die Hintergrundarbeit.">Im Gespräch pausieren</Satz>
          ) : (
            <Satz text="Schalte die Hintergrundarbeit ein.">Im Gespräch einschalten</Satz>
          )}
          {proaktiv ? (
            <Satz text="Schalte deine eigenen Vorschläge aus.">Ohne eigene Vorschläge</Satz>
          ) : (
            <Satz text="Schalte deine eigenen Vorschläge ein.">Mit eigenen Vorschlägen</Satz>
          )}
        </div>
      </Abschnitt>
      <Abschnitt titel="Stil" text="So spricht und arbeitet Vemra. Sag im Gespräch, was anders sein soll.">
        <p className="qd-zitat">{persoenlichkeit}</p>
        <div className="qd-knopfreihe">
          <Satz text="Sei knapper.">Knapper</Satz>
          <Satz text="Sei ausführlicher.">Ausführlicher</Satz>
          <Satz text="Ändere deinen Stil so: ">Anders …</Satz>
        </div>
      </Abschnitt>
      <Abschnitt
        titel="Kontext und Gedächtnis"
        text="Was sich Vemra aus euren Gesprächen gemerkt hat, woher es das weiß und wie es wieder vergisst."
      >
        <div>
          <Knopf onClick={() => zeige("einstellungen", "gedaechtnis")}>Gedächtnis ansehen</Knopf>
        </div>
      </Abschnitt>
      <Abschnitt
        titel="Kosten"
        text="Ist das Tageslimit erreicht, wartet die Hintergrundarbeit bis morgen. Deine Fragen beantwortet Vemra weiter."
      >
        <p>
          Vom Tageslimit ({mehrzahl(tageslimit, "Aufruf", "Aufrufe")}) sind heute {zahl(stand.aufrufe)}{" "}
          verbraucht.
        </p>
        <Fehlerleiste text={verbrauch.fehler} onErneut={verbrauch.neu} />
        {verbrauch.wert && (
          <table className="qd-tabelle">
            <thead>
              <tr>
                <th>Zeitraum</th>
                <th>Anfragen</th>
                <th>Token</th>
              </tr>
            </thead>
            <tbody>
              {verbrauch.wert.map((z) => (
                <tr key={z.name}>
                  <td>{z.name}</td>
                  <td>{zahl(z.aufrufe)}</td>
                  <td>{zahl(z.token)}</td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
        <div className="qd-knopfreihe">
          <Satz text={`Setze dein Tageslimit auf ${tageslimit} Aufrufe.`}>Tageslimit ändern …</Satz>
        </div>
      </Abschnitt>
    </>
  );
}
