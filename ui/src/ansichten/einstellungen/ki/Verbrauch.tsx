import { useState } from "react";
import { befehle } from "../../../befehle";
import { useLaden } from "../../../grund/laden";
import { mehrzahl, zahl } from "../../../grund/text";
import { mitternacht, ortsform } from "../../../grund/zeit";
import { Abschnitt } from "../../../teile/Abschnitt";
import { Auswahl } from "../../../teile/Feld";
import { Fehlerleiste } from "../../../teile/Zustand";

const ANLASS: Record<string, string> = {
  einschaetzung: "Einschätzungen",
  entwuerfe: "Entwürfe",
  aufgaben: "Aufgaben",
  termin: "Terminvorschläge",
  kontext: "Einordnungen",
  uebersetzung: "Übersetzungen",
  optionen: "Antworten vorbereiten",
  antwort: "Antworten schreiben",
  kontakt: "Kontakte aus Signaturen",
  betreff: "Betreffzeilen",
  kuerzen: "Kürzen",
  ausformulieren: "Ausformulieren",
  rechtschreibung: "Rechtschreibung",
  ton: "Ton ändern",
  auftrag: "Freies Schreiben",
  einbettung: "Suche nach Bedeutung",
  modellprobe: "Modell prüfen",
  vergleich: "Modellvergleich",
  "desktop-agent": "Assistent",
  "desktop-gedaechtnis": "Gespräche zusammenfassen",
  "desktop-gedaechtnis-analyse": "Gedächtnis des Assistenten",
  "desktop-gedaechtnis-suche": "Suche im Gedächtnis",
};

const wochentag = ortsform({ weekday: "long", day: "numeric", month: "long" });

const kurzerTag = ortsform({ day: "numeric", month: "numeric" });

const ZEITRAUM = [
  [1, "Heute"],
  [7, "7 Tage"],
  [30, "30 Tage"],
] as const;

async function lade(tage: number) {
  const jetzt = Date.now();
  const beginn = Array.from({ length: tage }, (_, i) => mitternacht(jetzt, i + 1 - tage));
  const ab = await Promise.all(beginn.map((abMs) => befehle.verbrauch({ abMs })));
  const seit = ab.map((v) => v.eingabeToken + v.ausgabeToken);
  return {
    gesamt: ab[0]!,
    tage: beginn.map((ms, i) => ({ ms, token: seit[i]! - (seit[i + 1] ?? 0) })),
  };
}

/** What the models have used, by day and by purpose. */
export function Verbrauch({ auchLeer }: { auchLeer: boolean }) {
  const [tage, setTage] = useState(7);
  const { wert, fehler, neu } = useLaden(String(tage), () => lade(tage));
  const hoechster = Math.max(1, ...(wert?.tage.map((t) => t.token) ?? []));
  if (!auchLeer && !wert?.gesamt.aufrufe) return null;
  return (
    <Abschnitt titel="Verbrauch">
      <Auswahl name="Zeitraum" wert={tage} wahl={ZEITRAUM} onWert={setTage} />
      <Fehlerleiste text={fehler} onErneut={neu} />
      {wert && wert.gesamt.aufrufe === 0 && (
        <p className="qd-schwach">In dieser Zeit wurde kein Modell gefragt.</p>
      )}
      {wert && wert.gesamt.aufrufe > 0 && (
        <>
          <p>
            {zahl(wert.gesamt.eingabeToken + wert.gesamt.ausgabeToken)} Token in{" "}
            {mehrzahl(wert.gesamt.aufrufe, "Anfrage", "Anfragen")}: {zahl(wert.gesamt.eingabeToken)} gelesen,{" "}
            {zahl(wert.gesamt.ausgabeToken)} geschrieben.
            {wert.gesamt.geschaetzt && " Wo der Dienst nichts meldet, ist es geschätzt (≈)."}
          </p>
          {tage > 1 && (
            <div className="qd-verbrauchstage" role="img" aria-label="Token je Tag">
              {wert.tage.map((t, i) => (
                <span key={t.ms} title={`${wochentag.format(t.ms)}: ${zahl(t.token)} Token`}>
                  {tage <= 7 && t.token > 0 && <b>{zahl(t.token)}</b>}
                  <i style={{ height: `${(60 * t.token) / hoechster}px` }} />
                  <small>
                    {(tage <= 7 || (wert.tage.length - 1 - i) % 7 === 3) && kurzerTag.format(t.ms)}
                  </small>
                </span>
              ))}
            </div>
          )}
          <table className="qd-tabelle">
            <thead>
              <tr>
                <th>Zweck</th>
                <th>Postfach</th>
                <th>Anfragen</th>
                <th>Token</th>
              </tr>
            </thead>
            <tbody>
              {wert.gesamt.zeilen.map((z) => (
                <tr key={`${z.konto} ${z.anlass}`}>
                  <td>{ANLASS[z.anlass] ?? z.anlass}</td>
                  <td>{z.konto}</td>
                  <td>{zahl(z.aufrufe)}</td>
                  <td>
                    {z.geschaetzt && "≈ "}
                    {zahl(z.eingabeToken + z.ausgabeToken)}
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
        </>
      )}
    </Abschnitt>
  );
}
