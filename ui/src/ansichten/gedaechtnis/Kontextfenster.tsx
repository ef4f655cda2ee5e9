import { useState } from "react";
import { befehle } from "../../befehle";
import { mehrzahl, zahl } from "../../grund/text";
import { vollesDatum } from "../../grund/zeit";
import { Schalter, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import type { Kontextbericht, Kontexteinstellungen } from "../../typenAssistent";
import { Abschnitt } from "../einstellungen/Abschnitt";
import { tue, type Gedaechtnis } from "./stand";

type Zahlen = {
  [K in keyof Kontexteinstellungen as Kontexteinstellungen[K] extends number ? K : never]: number;
};
type Schalterwerte = Omit<Kontexteinstellungen, keyof Zahlen>;

const ZAHLEN: readonly [keyof Zahlen, string, min: number, max: number, hinweis: string][] = [
  [
    "fensterToken",
    "Grösse des Fensters (Token)",
    16_384,
    1_048_576,
    "Steht in der Beschreibung deines Sprachmodells.",
  ],
  ["antwortToken", "Platz für die Antwort (Token)", 1024, 16_384, "Höchstens ein Drittel des Fensters."],
  ["erinnerungToken", "Platz für Erinnerungen (Token)", 1000, 32_000, "Höchstens ein Drittel des Fensters."],
  ["verdichtenAbProzent", "Zusammenfassen ab (Prozent voll)", 40, 85, "So voll darf das Fenster werden."],
  ["letzteRunden", "Wörtlich behalten (letzte Runden)", 2, 20, "Eine Runde ist deine Frage mit der Antwort."],
];

const SCHALTER: readonly [keyof Schalterwerte, string, string][] = [
  [
    "automatisch",
    "Lange Gespräche von selbst zusammenfassen",
    "Jede Zusammenfassung fragt das Sprachmodell.",
  ],
  [
    "themenAutomatisch",
    "Aus Gesprächen lernen",
    "Zu jeder deiner Nachrichten wird das Sprachmodell einmal mehr gefragt.",
  ],
  ["semantischeSuche", "Auch nach Bedeutung suchen", "Braucht ein Einbettungsmodell unter KI."],
];

function Zuletzt({ k }: { k: Kontextbericht | null }) {
  if (!k)
    return (
      <p className="qd-gedaechtnis-neben">Nach der nächsten Antwort steht hier, was Vemra gelesen hat.</p>
    );
  const anteil = (n: number) => `${Math.min(100, (100 * n) / k.grenze)}%`;
  const reserve = k.antwortReserve + k.sicherheitReserve;
  return (
    <>
      <div className="qd-fuellstand" aria-hidden="true">
        <i style={{ width: anteil(k.genutzt) }} />
        <i className="qd-reserve" style={{ width: anteil(reserve) }} />
      </div>
      <p>
        Für die letzte Antwort las Vemra {k.geschaetzt ? "etwa " : ""}
        {zahl(k.genutzt)} von {zahl(k.grenze)} Token. {zahl(k.antwortReserve)} blieben für die Antwort frei,{" "}
        {zahl(k.sicherheitReserve)} zur Sicherheit.
        {k.ausgelassen > 0 &&
          ` ${mehrzahl(k.ausgelassen, "ältere Nachricht", "ältere Nachrichten")} passte${k.ausgelassen === 1 ? "" : "n"} nicht mehr wörtlich hinein.`}{" "}
        <span className="qd-gedaechtnis-neben">({vollesDatum(k.zeit)})</span>
      </p>
    </>
  );
}

function Geladene({ g }: { g: Gedaechtnis }) {
  const geladene = g.stand.kontext?.geladeneErinnerungen ?? [];
  if (!geladene.length) return null;
  const texte = new Map(g.stand.intelligenz.erinnerungen.map((e) => [e.id, e.text]));
  return (
    <details className="qd-geladene">
      <summary>{mehrzahl(geladene.length, "Erinnerung", "Erinnerungen")} dabei vor Augen</summary>
      <ul>
        {geladene.map((e) => (
          <li key={e.id}>
            {texte.get(e.id) ?? e.thema ?? "Inzwischen entfernt"}
            <small>{e.grund}</small>
          </li>
        ))}
      </ul>
    </details>
  );
}

function Formular({ g }: { g: Gedaechtnis }) {
  const alt = g.stand.einstellungen;
  const [zahlen, setZahlen] = useState(() =>
    Object.fromEntries(ZAHLEN.map(([name]) => [name, String(alt[name])])),
  );
  const [schalter, setSchalter] = useState<Schalterwerte>(alt);
  const [arbeitet, arbeite] = useArbeit();
  const drittel = Math.floor(Number(zahlen.fensterToken) / 3);
  const sende = () => {
    const einstellungen = Object.fromEntries([
      ...ZAHLEN.map(([name]) => [name, Number(zahlen[name])]),
      ...SCHALTER.map(([name]) => [name, schalter[name]]),
    ]) as unknown as Kontexteinstellungen;
    return tue(g, () => befehle.agent_kontext_einstellen({ einstellungen }), "Gespeichert.");
  };
  return (
    <form
      className="qd-modellfelder"
      onSubmit={(e) => {
        e.preventDefault();
        if (!arbeitet) arbeite(sende);
      }}
    >
      {SCHALTER.map(([name, text, hinweis]) => (
        <Schalter
          key={name}
          an={schalter[name]}
          onAn={(an) => setSchalter((s) => ({ ...s, [name]: an }))}
          hinweis={hinweis}
        >
          {text}
        </Schalter>
      ))}
      <div className="qd-felderraster">
        {ZAHLEN.map(([name, text, min, max, hinweis]) => (
          <Textfeld
            key={name}
            name={text}
            type="number"
            required
            min={min}
            max={/^(antwort|erinnerung)Token$/.test(name) ? Math.max(min, Math.min(max, drittel)) : max}
            hinweis={hinweis}
            wert={zahlen[name]!}
            onWert={(wert) => setZahlen((z) => ({ ...z, [name]: wert }))}
          />
        ))}
      </div>
      <div>
        <Knopf type="submit" art="haupt" disabled={arbeitet}>
          Speichern
        </Knopf>
      </div>
    </form>
  );
}

/** How much the model reads at a time. Holds for all conversations. */
export function Kontextfenster({ g }: { g: Gedaechtnis }) {
  return (
    <>
      <Abschnitt
        titel="Kontextfenster"
        text="So viel kann das Sprachmodell auf einmal lesen. Gemessen wird in Token; drei sind ungefähr zwei Wörter."
      >
        <Zuletzt k={g.stand.kontext} />
        <Geladene g={g} />
      </Abschnitt>
      <Abschnitt
        titel="Einstellungen"
        text="Sie gelten für alle Gespräche. Solange Vemra gut antwortet, gibt es hier nichts zu tun."
      >
        <Formular key={JSON.stringify(g.stand.einstellungen)} g={g} />
      </Abschnitt>
    </>
  );
}
