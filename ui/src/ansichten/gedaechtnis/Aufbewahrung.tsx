import { useEffect, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { mehrzahl, zahl } from "../../grund/text";
import { uhrzeit, vollesDatum } from "../../grund/zeit";
import { Schalter, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Leiste } from "../../teile/Zustand";
import type { Aufbewahrung as Stand } from "../../typenAssistent";
import { Abschnitt } from "../einstellungen/Abschnitt";
import type { Fach } from "./auswahl";
import { tue, type Gedaechtnis } from "./stand";

type Vorschau = Stand & { marke: string; ablauf: number };

const UNBESTAETIGT = "Die Bereinigung wurde nicht bestätigt. Bitte den aktuellen Stand neu laden.";

const VERLUST: readonly [keyof Stand["umfang"], string, string][] = [
  ["erinnerungen", "Erinnerung mit ihrem Verlauf", "Erinnerungen mit ihrem Verlauf"],
  ["manuell", "ausdrücklich gemerkte Erinnerung", "ausdrücklich gemerkte Erinnerungen"],
  ["abschnitte", "Zusammenfassung", "Zusammenfassungen"],
  ["objekte", "abgelegtes Zwischenergebnis", "abgelegte Zwischenergebnisse"],
];

/** Where the user can do something about a reason. */
const ABHILFE: readonly [RegExp, Fach][] = [
  [/^Angeheftete/, "angeheftet"],
  [/^Offene Widersprüche/, "widerspruch"],
];

function Regel({ g }: { g: Gedaechtnis }) {
  const { gespraech, stand } = g;
  const { regel, revision } = stand.aufbewahrung;
  const [aktiv, setAktiv] = useState(regel.aktiv);
  const [tage, setTage] = useState(String(regel.tage));
  const [arbeitet, arbeite] = useArbeit();
  const sende = () =>
    tue(
      g,
      () =>
        befehle.agent_aufbewahrung_einstellen({
          gespraech,
          revision,
          regel: { aktiv, tage: Number(tage) },
        }),
      "Gespeichert.",
    );
  return (
    <form
      className="qd-modellfelder"
      onSubmit={(e) => {
        e.preventDefault();
        if (!arbeitet) arbeite(sende);
      }}
    >
      <Schalter
        an={aktiv}
        onAn={setAktiv}
        hinweis="Von selbst wird nie gelöscht, nur wenn du es unten bestätigst."
      >
        Aufbewahrungsregel: Nach einer Ruhezeit darf ich dieses Gedächtnis löschen
      </Schalter>
      <div className="qd-eingabereihe">
        <Textfeld
          name="Ruhezeit in Tagen"
          type="number"
          min={1}
          max={36_500}
          step={1}
          required
          disabled={!aktiv}
          wert={tage}
          onWert={setTage}
        />
        <Knopf type="submit" disabled={arbeitet || (aktiv === regel.aktiv && tage === String(regel.tage))}>
          Speichern
        </Knopf>
      </div>
    </form>
  );
}

/** What is lost and what stays, and the second step. */
function Bestaetigung({
  vorschau: v,
  onBereinigen,
  onVerwerfen,
}: {
  vorschau: Vorschau;
  onBereinigen: () => Promise<unknown>;
  onVerwerfen: () => void;
}) {
  const [gelesen, setGelesen] = useState(false);
  return (
    <div className="qd-loeschvorschau" role="region" aria-label="Löschvorschau">
      <h3>Das geht endgültig verloren</h3>
      <ul>
        {VERLUST.filter(([was]) => v.umfang[was] > 0).map(([was, eins, viele]) => (
          <li key={was}>{mehrzahl(v.umfang[was], eins, viele)}</li>
        ))}
      </ul>
      <p>
        Betroffen {v.gespraeche.length === 1 ? "ist das Gespräch" : "sind die Gespräche"}{" "}
        {v.gespraeche.map((x) => `„${x.titel}“`).join(", ")}.
      </p>
      <h3>Das bleibt</h3>
      <p>
        {mehrzahl(v.erhalten.originale, "Nachricht", "Nachrichten")} in den Gesprächen und{" "}
        {mehrzahl(v.erhalten.aktionsprotokolle, "Eintrag", "Einträge")} darüber, was Vemra getan hat.
      </p>
      <p className="qd-gedaechtnis-neben">{v.hinweis}</p>
      <Schalter an={gelesen} onAn={setGelesen}>
        Ja, diese Inhalte sollen gelöscht werden. Das lässt sich nicht rückgängig machen.
      </Schalter>
      <div className="qd-knopfreihe">
        <Knopf art="gefahr" disabled={!gelesen} onClick={onBereinigen}>
          Endgültig bereinigen
        </Knopf>
        <Knopf onClick={onVerwerfen}>Abbrechen</Knopf>
      </div>
      <p className="qd-gedaechtnis-neben">Die Vorschau gilt bis {uhrzeit(v.ablauf)} Uhr.</p>
    </div>
  );
}

/** How long the memory of a topic stays, and deleting it in two steps. */
export function Aufbewahrung({ g, onZeige }: { g: Gedaechtnis; onZeige: (fach: Fach) => void }) {
  const { gespraech, stand } = g;
  const a = stand.aufbewahrung;
  const [vorschau, setVorschau] = useState<Vorschau | null>(null);
  // It shows what would be lost at that moment only.
  const gilt = vorschau?.revision === a.revision ? vorschau : null;
  useEffect(() => {
    if (!vorschau) return;
    const uhr = setTimeout(() => setVorschau(null), vorschau.ablauf - Date.now());
    return () => clearTimeout(uhr);
  }, [vorschau]);

  const erstelle = async () => {
    try {
      const neue = await befehle.agent_bereinigung_vorschau({ gespraech });
      setVorschau(neue);
      // The page must show the state that it is about.
      if (neue.revision !== a.revision || !neue.moeglich) await g.aendere(() => Promise.resolve());
    } catch (e) {
      melde(fehlertext(e), "fehler");
    }
  };
  const bereinige = async () => {
    let bestaetigt = false;
    const klage = await g.aendere(async () => {
      const antwort = await befehle.agent_bereinigung_ausfuehren({ gespraech, marke: vorschau!.marke });
      bestaetigt = antwort?.bereinigt === true;
    });
    setVorschau(null);
    if (klage || !bestaetigt) melde(klage ?? UNBESTAETIGT, "fehler");
    else melde("Das Gedächtnis zu diesem Thema ist gelöscht.");
  };
  return (
    <>
      <Abschnitt
        titel="Aufbewahrung"
        text={`Das Gedächtnis zu „${a.thema.titel}“ bleibt, bis du es löschst.`}
      >
        <Regel key={JSON.stringify(a.regel)} g={g} />
      </Abschnitt>
      <Abschnitt
        titel="Gedächtnis löschen"
        text="Erst siehst du, was verloren geht. Gelöscht wird erst danach, mit deiner Bestätigung."
      >
        {!a.moeglich && (
          <Leiste symbol="lock-simple">
            Zurzeit ist das nicht möglich:
            <ul className="qd-schutzgruende">
              {a.schutzgruende.map((grund) => {
                const fach = ABHILFE.find(([muster]) => muster.test(grund))?.[1];
                return (
                  <li key={grund}>
                    {grund}{" "}
                    {fach && (
                      <Knopf klein onClick={() => onZeige(fach)}>
                        Ansehen
                      </Knopf>
                    )}
                  </li>
                );
              })}
            </ul>
            {a.regel.aktiv && a.fruehestens > Date.now() && (
              <small>
                Die Ruhezeit von {zahl(a.regel.tage)} Tagen endet am {vollesDatum(a.fruehestens)}.
              </small>
            )}
          </Leiste>
        )}
        {gilt?.moeglich ? (
          <Bestaetigung
            key={gilt.marke}
            vorschau={gilt}
            onBereinigen={bereinige}
            onVerwerfen={() => setVorschau(null)}
          />
        ) : (
          <div>
            <Knopf disabled={!a.moeglich} onClick={erstelle}>
              Löschvorschau erstellen
            </Knopf>
          </div>
        )}
      </Abschnitt>
    </>
  );
}
