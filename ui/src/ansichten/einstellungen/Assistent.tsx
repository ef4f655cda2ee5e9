import type { ReactNode } from "react";
import { befehle } from "../../befehle";
import { useUnfertig } from "../../grund/getipptes";
import { useLaden } from "../../grund/laden";
import { speicher, useSpeicher } from "../../grund/speicher";
import { mehrzahl, zahl } from "../../grund/text";
import { mitternacht } from "../../grund/zeit";
import { Abschnitt } from "../../teile/Abschnitt";
import { Schalter, Textblock, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe } from "../../teile/Zustand";
import type { Assistentenstand } from "../../typenAssistent";
import { zeige } from "../../zustand/weg";
import { Beschaedigt } from "../assistent/Beschaedigt";
import { chat, lade } from "../assistent/gespraech";

const ZEITRAEUME = [
  [1, "Heute"],
  [7, "7 Tage"],
  [30, "30 Tage"],
] as const;

/** What the assistant and its memory have used. */
async function ladeVerbrauch() {
  return Promise.all(
    ZEITRAEUME.map(async ([tage, name]) => {
      const { zeilen } = await befehle.verbrauch({ abMs: mitternacht(Date.now(), 1 - tage) });
      const eigene = zeilen.filter((z) => z.anlass.startsWith("desktop-"));
      return {
        name,
        aufrufe: eigene.reduce((summe, z) => summe + z.aufrufe, 0),
        token: eigene.reduce((summe, z) => summe + z.eingabeToken + z.ausgabeToken, 0),
      };
    }),
  );
}

type Verhalten = Assistentenstand["einstellungen"];
/** Changes that no state has brought back yet. */
const unterwegs = speicher<Partial<Verhalten>>({});
let letzte: Promise<unknown> = Promise.resolve();

/** Shows the change at once. One is stored after the other, so that the last one holds. */
function stelleEin(teil: Partial<Verhalten>): Promise<boolean> {
  unterwegs.setze((u) => ({ ...u, ...teil }));
  const gespeichert = letzte.then(async () => {
    try {
      await befehle.agent_einstellen({ einstellungen: teil });
      return true;
    } catch (e) {
      unterwegs.setze({});
      meldeFehler(e);
      return false;
    } finally {
      await lade();
      if (letzte === gespeichert) unterwegs.setze({});
    }
  });
  letzte = gespeichert;
  return gespeichert;
}

/** A text that is stored with a button. Until then it is kept as `name`. */
function Speicherfeld({
  name,
  wert,
  tu,
  children,
}: {
  name: string;
  wert: string;
  tu: (wert: string) => Promise<boolean>;
  children: (feld: { wert: string; onWert: (wert: string) => void; autoFocus: boolean }) => ReactNode;
}) {
  const { wert: neu, fortgesetzt, offen, aendere, gesichert } = useUnfertig(name, { text: wert });
  const [arbeitet, arbeite] = useArbeit();
  return (
    <form
      className="qd-eingabereihe"
      onSubmit={(e) => {
        e.preventDefault();
        arbeite(async () => {
          if (!(await tu(neu.text))) return;
          gesichert();
          melde("Gespeichert.");
        });
      }}
    >
      {children({ wert: neu.text, onWert: (text) => aendere({ text }), autoFocus: fortgesetzt })}
      <Knopf type="submit" disabled={!offen || !neu.text.trim()} beschaeftigt={arbeitet}>
        Speichern
      </Knopf>
    </form>
  );
}

/** How the assistant works, and what that costs. */
export function Assistent() {
  const { stand, fehler } = useSpeicher(chat);
  const neu = useSpeicher(unterwegs);
  const verbrauch = useLaden(String(stand?.aufrufe), ladeVerbrauch);
  if (!stand) return fehler ? <Fehlerleiste text={fehler} onErneut={lade} /> : <Gerippe />;
  const { aktiv, proaktiv, tageslimit, persoenlichkeit } = { ...stand.einstellungen, ...neu };
  return (
    <>
      <Beschaedigt />
      <Abschnitt
        titel="Hintergrundarbeit"
        text="Eingeschaltet prüft Vemra neue E-Mails, Termine, Aufgaben und Notizen nach deinen Regeln. Ihr Text geht dafür von selbst an dein Sprachmodell, außer aus Postfächern, für die du die KI ausgeschaltet hast. Jede Prüfung kann Geld kosten. Was das Haus verlässt, gibst immer du frei."
      >
        <Schalter an={aktiv} onAn={(an) => stelleEin({ aktiv: an })}>
          Im Hintergrund arbeiten
        </Schalter>
        <Schalter an={proaktiv} onAn={(an) => stelleEin({ proaktiv: an })}>
          Eigene Vorschläge machen
        </Schalter>
      </Abschnitt>
      <Abschnitt
        titel="Stil"
        text="So spricht und arbeitet Vemra. Du kannst es hier ändern oder im Gespräch sagen."
      >
        <Speicherfeld
          name="assistentenstil"
          wert={persoenlichkeit}
          tu={(neu) => stelleEin({ persoenlichkeit: neu })}
        >
          {(feld) => <Textblock name="Beschreibung" rows={5} maxLength={8000} {...feld} />}
        </Speicherfeld>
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
          Vom Tageslimit ({mehrzahl(tageslimit, "Anfrage", "Anfragen")}) sind heute {zahl(stand.aufrufe)}{" "}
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
        <Speicherfeld
          name="tageslimit"
          wert={String(tageslimit)}
          tu={(neu) => stelleEin({ tageslimit: Number(neu) })}
        >
          {(feld) => (
            <Textfeld name="Anfragen am Tag" type="number" min={10} max={2000} step={1} required {...feld} />
          )}
        </Speicherfeld>
      </Abschnitt>
    </>
  );
}
