import { useState } from "react";
import { befehle } from "../../befehle";
import { mehrzahl, zahl } from "../../grund/text";
import { vollesDatum } from "../../grund/zeit";
import { Abschnitt } from "../../teile/Abschnitt";
import { Schalter, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import type { Kontextbericht, Kontexteinstellungen } from "../../typenAssistent";
import { Falte } from "./Falte";
import { tue, type Gedaechtnis } from "./stand";

type Zahlen = {
  [K in keyof Kontexteinstellungen as Kontexteinstellungen[K] extends number ? K : never]: number;
};
type Schalterwerte = Omit<Kontexteinstellungen, keyof Zahlen>;

const ZAHLEN: readonly [keyof Zahlen, string, min: number, max: number, hinweis: string][] = [
  [
    "fensterToken",
    "Kontextfenster (Token)",
    16_384,
    1_048_576,
    "Höchstens, was dein Sprachmodell fasst. In einem langen Gespräch liest es das meiste davon bei jeder Nachricht.",
  ],
  ["antwortToken", "Davon für die Antwort (Token)", 1024, 16_384, "Höchstens ein Drittel."],
  ["erinnerungToken", "Davon für Erinnerungen (Token)", 1000, 32_000, "Höchstens ein Drittel."],
  [
    "verdichtenAbProzent",
    "Zusammenfassen ab (Prozent)",
    40,
    85,
    "Ist das Kontextfenster so voll, werden ältere Abschnitte zusammengefasst.",
  ],
  [
    "letzteRunden",
    "Nie zusammenfassen (letzte Runden)",
    2,
    20,
    "Eine Runde ist deine Nachricht mit der Antwort darauf.",
  ],
];

const SCHALTER: readonly [keyof Schalterwerte, string, string][] = [
  [
    "themenAutomatisch",
    "Aus meinen Nachrichten lernen",
    "Vemra merkt sich Tatsachen, die du nennst, zusammen mit deinen Worten. Ausgeschaltet kommt nichts Neues dazu.",
  ],
  [
    "automatisch",
    "Lange Gespräche zusammenfassen",
    "So bleibt Vemra auch nach Hunderten von Nachrichten beim Thema.",
  ],
  [
    "semantischeSuche",
    "Auch finden, was anders formuliert war",
    "Braucht ein Einbettungsmodell; du richtest es unter „KI“ ein.",
  ],
];

function Zuletzt({ k }: { k: Kontextbericht | null }) {
  if (!k)
    return (
      <p className="qd-gedaechtnis-neben">
        Nach der nächsten Antwort steht hier, wie viel Vemra gelesen hat.
      </p>
    );
  const anteil = (n: number) => Math.min(100, (100 * n) / k.grenze);
  const prozent = Math.round(anteil(k.genutzt));
  return (
    <>
      <div className="qd-fuellstand" aria-hidden="true">
        <i style={{ width: `${anteil(k.genutzt)}%` }} />
        <i className="qd-reserve" style={{ width: `${anteil(k.antwortReserve + k.sicherheitReserve)}%` }} />
      </div>
      <p>
        Für die letzte Antwort war das Kontextfenster zu {prozent < 1 ? "weniger als 1" : zahl(prozent)} %
        gefüllt.
        {k.ausgelassen > 0 &&
          ` ${mehrzahl(k.ausgelassen, "ältere Nachricht", "ältere Nachrichten")} passte${k.ausgelassen === 1 ? "" : "n"} nicht mehr wörtlich hinein.`}
      </p>
      <Falte titel="Genaue Zahlen">
        <p className="qd-gedaechtnis-neben">
          {k.geschaetzt ? "Etwa " : ""}
          {zahl(k.genutzt)} von {zahl(k.grenze)} Token gelesen, {zahl(k.antwortReserve)} für die Antwort und{" "}
          {zahl(k.sicherheitReserve)} zur Sicherheit freigehalten. Drei Token sind ungefähr zwei Wörter. (
          {vollesDatum(k.zeit)})
        </p>
      </Falte>
    </>
  );
}

function Geladene({ g }: { g: Gedaechtnis }) {
  const geladene = g.stand.kontext?.geladeneErinnerungen ?? [];
  if (!geladene.length) return null;
  const texte = new Map(g.stand.intelligenz.erinnerungen.map((e) => [e.id, e.text]));
  return (
    <Falte titel={`${mehrzahl(geladene.length, "Erinnerung", "Erinnerungen")} dabei berücksichtigt`}>
      <ul className="qd-geladene">
        {geladene.map((e) => (
          <li key={e.id}>
            {texte.get(e.id) ?? e.thema ?? "Inzwischen entfernt"}
            <small>{e.grund}</small>
          </li>
        ))}
      </ul>
    </Falte>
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
        arbeite(sende);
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
      <Falte titel="Grenzen des Kontextfensters einstellen">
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
      </Falte>
      <p className="qd-gedaechtnis-neben">
        Eine Nachricht in einem langen Gespräch kostet damit bis zu{" "}
        {zahl((Number(zahlen.fensterToken) * Number(zahlen.verdichtenAbProzent)) / 100)} Token, in einem neuen
        etwa 6.000. Schlägt Vemra dafür etwas nach, kommt das je Schritt noch einmal dazu.
      </p>
      <div>
        <Knopf type="submit" art="haupt" beschaeftigt={arbeitet}>
          Speichern
        </Knopf>
      </div>
    </form>
  );
}

/** Whether it learns, and how much the model reads at a time. The settings hold for all conversations. */
export function Kontextfenster({ g }: { g: Gedaechtnis }) {
  return (
    <>
      <Abschnitt titel="So lernt und liest Vemra" text="Gilt für alle Gespräche.">
        <Formular key={JSON.stringify(g.stand.einstellungen)} g={g} />
      </Abschnitt>
      <Abschnitt
        titel="Kontextfenster"
        text="Ein Sprachmodell liest vor jeder Antwort das Gespräch und was dazu gemerkt ist, aber nur bis zu einer festen Menge. Diese Menge ist das Kontextfenster."
      >
        <Zuletzt k={g.stand.kontext} />
        <Geladene g={g} />
      </Abschnitt>
    </>
  );
}
