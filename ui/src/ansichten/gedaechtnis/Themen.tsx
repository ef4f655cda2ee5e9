import { useState } from "react";
import { befehle } from "../../befehle";
import { mehrzahl } from "../../grund/text";
import { kurzzeit } from "../../grund/zeit";
import { Abschnitt } from "../../teile/Abschnitt";
import { frage } from "../../teile/Dialog";
import { Auswahl } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { Fadenfrage } from "./Fadenfrage";
import { pflege, tue, type Gedaechtnis } from "./stand";

/** Which conversations share their memory. */
function Thema({ g }: { g: Gedaechtnis }) {
  const { gespraech, stand } = g;
  const [wahl, setWahl] = useState(stand.thema.id);
  const ziel = stand.themen.find((t) => t.id === wahl);
  const verbinde = async () => {
    const antwort = await frage({
      titel: `Mit „${ziel!.titel}“ verbinden?`,
      text: `Dieses Gespräch nutzt dann das Gedächtnis von „${ziel!.titel}“ und nicht mehr das von „${stand.thema.titel}“. Nichts wird gelöscht; du kannst es jederzeit wieder umstellen.`,
      ja: "Verbinden",
    });
    if (antwort === "ja")
      await tue(g, () => befehle.agent_thema_verbinden({ gespraech, thema: wahl }), "Verbunden.");
  };
  return (
    <Abschnitt
      titel="Thema"
      text="Gespräche mit demselben Thema teilen sich, was sich Vemra gemerkt hat. Was zu anderen Themen gehört, verwendet Vemra hier nicht: So bleibt ein Mandat vom anderen getrennt."
    >
      <div className="qd-eingabereihe">
        <Auswahl
          name="Thema dieses Gesprächs"
          wert={wahl}
          wahl={stand.themen.map((t) => [t.id, t.titel] as const)}
          onWert={setWahl}
        />
        <Knopf disabled={wahl === stand.thema.id || !ziel} onClick={verbinde}>
          Verbinden …
        </Knopf>
      </div>
    </Abschnitt>
  );
}

type Vorhaben = { art: "umbenennen" | "zusammenfuehren"; id: number; titel: string };

function Faeden({ g }: { g: Gedaechtnis }) {
  const { faeden, erinnerungen } = g.stand.intelligenz;
  const [vorhaben, setVorhaben] = useState<Vorhaben | null>(null);
  const je = new Map<number, number>();
  for (const e of erinnerungen) je.set(e.faden, (je.get(e.faden) ?? 0) + 1);
  const schliesse = () => setVorhaben(null);
  return (
    <Abschnitt
      titel="Themenfäden"
      text="Ein Themenfaden bündelt, was innerhalb des Themas zusammengehört. Vemra ordnet das selbst; was falsch liegt, kannst du hier richten."
    >
      {!faeden.length && <p className="qd-gedaechtnis-neben">Es gibt noch keine Themenfäden.</p>}
      {faeden.map((f) => (
        <div key={f.id} className="qd-konto">
          <div>
            <strong>{f.titel}</strong>
            <small>
              {mehrzahl(je.get(f.id) ?? 0, "Erinnerung", "Erinnerungen")} ·{" "}
              {mehrzahl(f.nachrichten, "Nachricht", "Nachrichten")}
            </small>
          </div>
          <span className="qd-knopfreihe">
            {" "}
            <Knopf klein onClick={() => setVorhaben({ art: "umbenennen", id: f.id, titel: f.titel })}>
              Umbenennen …
            </Knopf>
            {faeden.length > 1 && (
              <Knopf klein onClick={() => setVorhaben({ art: "zusammenfuehren", id: f.id, titel: f.titel })}>
                Zusammenführen …
              </Knopf>
            )}
          </span>
        </div>
      ))}
      {vorhaben?.art === "umbenennen" && (
        <Fadenfrage
          titel="Themenfaden umbenennen"
          ja="Umbenennen"
          mitTitel
          wert={vorhaben.titel}
          tu={(wahl) => g.aendere(pflege(g, { art: "umbenennen", faden: vorhaben.id, titel: String(wahl) }))}
          onSchliessen={schliesse}
        />
      )}
      {vorhaben?.art === "zusammenfuehren" && (
        <Fadenfrage
          titel={`„${vorhaben.titel}“ zusammenführen`}
          text="Alles daraus kommt in den gewählten Themenfaden."
          ja="Zusammenführen"
          ziele={faeden.filter((f) => f.id !== vorhaben.id)}
          tu={(wahl) =>
            g.aendere(pflege(g, { art: "zusammenfuehren", quelle: vorhaben.id, ziel: Number(wahl) }))
          }
          onSchliessen={schliesse}
        />
      )}
    </Abschnitt>
  );
}

function Aenderungen({ g }: { g: Gedaechtnis }) {
  const protokoll = g.stand.intelligenz.pflegeProtokoll;
  if (!protokoll.length) return null;
  return (
    <Abschnitt
      titel="Letzte Änderungen"
      text="Die letzte kannst du zurücknehmen, solange Vemra danach nichts Neues gelernt hat und du nichts anderes geändert hast."
    >
      <ul className="qd-adressen">
        {protokoll.map((p) => (
          <li key={p.id}>
            <span>
              {p.art} <span className="qd-gedaechtnis-neben">{kurzzeit(p.zeit)}</span>
            </span>
            {p.rueckgaengigMoeglich && (
              <Knopf
                klein
                onClick={() => tue(g, pflege(g, { art: "rueckgaengig", id: p.id }), "Zurückgenommen.")}
              >
                Rückgängig
              </Knopf>
            )}
          </li>
        ))}
      </ul>
    </Abschnitt>
  );
}

/** How the memory is ordered: between conversations, and within their topic. */
export function Themen({ g }: { g: Gedaechtnis }) {
  return (
    <>
      <Thema key={g.stand.thema.id} g={g} />
      <Faeden g={g} />
      <Aenderungen g={g} />
    </>
  );
}
