import { useEffect, useState } from "react";
import { befehle } from "../../befehle";
import { mehrzahl } from "../../grund/text";
import { uhrzeit, vollesDatum } from "../../grund/zeit";
import { Abschnitt } from "../../teile/Abschnitt";
import { Schalter, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { Leiste } from "../../teile/Zustand";
import type { Aufbewahrung as Stand } from "../../typenAssistent";
import type { Fach } from "./auswahl";
import { Falte } from "./Falte";
import { tue, type Gedaechtnis } from "./stand";

type Vorschau = Stand & { marke: string; ablauf: number };

const UNBESTAETIGT = "Die Bereinigung wurde nicht bestätigt. Bitte den aktuellen Stand neu laden.";

const VERLUST: readonly [keyof Stand["umfang"], string, string][] = [
  ["erinnerungen", "Erinnerung mit ihrem Verlauf", "Erinnerungen mit ihrem Verlauf"],
  ["manuell", "ausdrücklich gemerkte Erinnerung", "ausdrücklich gemerkte Erinnerungen"],
  ["abschnitte", "Zusammenfassung", "Zusammenfassungen"],
  ["objekte", "abgelegtes Zwischenergebnis", "abgelegte Zwischenergebnisse"],
];

type Schutz = Stand["schutzgruende"][number]["art"];

/** What the user can do about a reason, and where the facts behind it are. */
const ABHILFE: Partial<Record<Schutz, readonly [string, Fach?]>> = {
  regel: ["Schalte sie oben ein."],
  ruhezeit: ["Jede neue Nachricht und jede Änderung hier lässt die Ruhezeit von vorn beginnen."],
  arbeit: ["Warte, bis Vemra fertig ist, oder halte den Auftrag im Gespräch an."],
  freigaben: ["Im Gespräch wartet Vemra auf deine Antwort."],
  angeheftet: ["Löse sie, wenn du sie nicht mehr brauchst.", "angeheftet"],
  widerspruch: ["Entscheide, welche Aussage stimmt.", "widerspruch"],
  bezuege: ["Unter „Themen“ gibst du den Gesprächen wieder dasselbe Thema."],
};

function Schutzgruende({ a, onZeige }: { a: Stand; onZeige: (fach: Fach) => void }) {
  return (
    <>
      <Leiste symbol="lock-simple">
        Zurzeit lässt sich das Gedächtnis zu „{a.thema.titel}“ nicht löschen. Das sind die Gründe:
      </Leiste>
      <ul className="qd-schutzgruende">
        {a.schutzgruende.map(({ art, text }) => {
          const [rat, fach] = ABHILFE[art] ?? [];
          return (
            <li key={art}>
              {text}
              <small>
                {art === "ruhezeit" &&
                  `Es muss ${mehrzahl(a.regel.tage, "Tag", "Tage")} unberührt bleiben, also bis ${vollesDatum(a.fruehestens)}. `}
                {rat}
              </small>
              {fach && (
                <Knopf klein onClick={() => onZeige(fach)}>
                  Ansehen
                </Knopf>
              )}
            </li>
          );
        })}
      </ul>
    </>
  );
}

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
        arbeite(sende);
      }}
    >
      <Schalter
        an={aktiv}
        onAn={setAktiv}
        hinweis="Damit erlaubst du das Löschen nur. Gelöscht wird erst, wenn du es unten bestätigst."
      >
        Aufbewahrungsregel: Wenn das Gedächtnis lange genug geruht hat, darf es gelöscht werden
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
        <Knopf
          type="submit"
          disabled={aktiv === regel.aktiv && tage === String(regel.tage)}
          beschaeftigt={arbeitet}
        >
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
        {mehrzahl(v.erhalten.aktionsprotokolle, "Eintrag", "Einträge")} darüber, was Vemra getan hat. Vemra
        zieht daraus aber keine Schlüsse mehr. Auch deine Regeln bleiben und alles, was schon woanders liegt:
        in angebundenen Systemen, Exporten und Sicherungen.
      </p>
      <Falte titel="Was genau geschieht">
        <p className="qd-gedaechtnis-neben">{v.hinweis}</p>
      </Falte>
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

  // Every other reason would only matter if there were something.
  const leer = a.schutzgruende.some(({ art }) => art === "leer");
  const erstelle = async () => {
    try {
      const neue = await befehle.agent_bereinigung_vorschau({ gespraech });
      setVorschau(neue);
      // The page must show the state that it is about.
      if (neue.revision !== a.revision || !neue.moeglich) await g.aendere(() => Promise.resolve());
    } catch (e) {
      meldeFehler(e);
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
        text={`Was sich Vemra zum Thema „${a.thema.titel}“ gemerkt hat, bleibt, bis du es löschst. Alles zusammen heißt hier Themenarchiv.`}
      >
        <Regel key={JSON.stringify(a.regel)} g={g} />
      </Abschnitt>
      <Abschnitt
        titel="Gedächtnis löschen"
        text="Erst siehst du, was verloren geht. Gelöscht wird erst danach, mit deiner Bestätigung."
      >
        {leer ? (
          <p>Zu „{a.thema.titel}“ hat sich Vemra nichts gemerkt. Es gibt nichts zu löschen.</p>
        ) : (
          !a.moeglich && <Schutzgruende a={a} onZeige={onZeige} />
        )}
        {gilt?.moeglich ? (
          <Bestaetigung
            key={gilt.marke}
            vorschau={gilt}
            onBereinigen={bereinige}
            onVerwerfen={() => setVorschau(null)}
          />
        ) : (
          !leer && (
            <div>
              <Knopf disabled={!a.moeglich} onClick={erstelle}>
                Löschvorschau erstellen
              </Knopf>
            </div>
          )
        )}
      </Abschnitt>
    </>
  );
}
