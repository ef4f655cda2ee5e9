import { useEffect, useRef, useState } from "react";
import { nicht } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useUnfertig } from "../../grund/getipptes";
import { zeitraum } from "../../grund/zeit";
import { Schalter } from "../../teile/Feld";
import { Ikone } from "../../teile/Ikone";
import { Knopf } from "../../teile/Knopf";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { useFehlschlag } from "../../teile/fehlschlag";
import type { Anlass, Termin } from "../../typen";
import { beiAenderung } from "../../zustand/takte";
import { aendereZeile } from "../post/liste";
import { detail } from "../post/detail";
import "./Einladung.css";

const ART = {
  anfrage: "Besprechungsanfrage",
  aktualisierung: "Geänderte Besprechung",
  absage: "Absage",
  antwort: "Antwort eines Teilnehmers",
} as const;

const ZUSAGE = {
  offen: "noch nicht beantwortet",
  zugesagt: "zugesagt",
  vorbehalt: "unter Vorbehalt zugesagt",
  abgesagt: "abgesagt",
  organisator: "von dir organisiert",
} as const;

const ANTWORTEN = [
  ["zusagen", "Zusagen", "check", "zugesagt"],
  ["vorbehalt", "Vorbehalt", "question", "vorbehalt"],
  ["absagen", "Absagen", "x", "abgesagt"],
] as const;

/** What the mail is about, as it stands in the calendar. */
async function imKalender({ start, ende }: Anlass, betreff: string, konto: string): Promise<Termin | null> {
  if (start === null) return null;
  const da = await befehle.termine({ vonMs: start, bisMs: Math.max(ende ?? 0, start + 60_000), konto });
  // Whole days lie on UTC midnights there, and on those here in some mail.
  const gleich = (a: number, b: number, ganz: boolean) => (ganz ? Math.abs(a - b) < 43_200_000 : a === b);
  // The mail says before the title what has happened to it.
  return da.find((t) => gleich(t.beginnMs, start, t.ganztaegig) && betreff.endsWith(t.titel)) ?? null;
}

/** Of a series that is cancelled as a whole, all of it goes. */
async function nimmHeraus(termin: Termin, konto: string): Promise<void> {
  const serie = termin.serienMaster && (await befehle.termin_holen({ id: termin.serienMaster, konto }));
  const id = serie && serie.entfaellt ? serie.id : termin.id;
  await befehle.termin_entfernen({ id, beginnMs: termin.beginnMs, konto });
}

function Austragen({ termin, konto, danach }: { termin: Termin; konto: string; danach: () => void }) {
  return (
    <div className="qd-einladung-antwort">
      <Knopf
        klein
        symbol="calendar-x"
        onClick={async () => {
          try {
            await nimmHeraus(termin, konto);
            melde(`„${termin.titel}“ steht nicht mehr im Kalender.`);
          } catch (e) {
            meldeFehler(e);
          }
          danach();
        }}
      >
        Aus dem Kalender nehmen
      </Knopf>
    </div>
  );
}

export function Einladung({
  anlass: a,
  betreff,
  id,
  konto,
}: {
  anlass: Anlass;
  betreff: string;
  id: string;
  konto: string;
}) {
  const { wert: termin, neu } = useLaden(`${konto} ${id} ${a.start}`, () => imKalender(a, betreff, konto));
  useEffect(() => beiAenderung(neu), [neu]);
  const {
    wert: { kommentar },
    aendere,
    gesichert,
  } = useUnfertig(`kommentar ${konto}/${id}`, { kommentar: "" });
  const [senden, setSenden] = useState(true);
  /** The answer that has just been given: its button still has the focus, and the next Enter means something else. */
  const gegeben = useRef<{ id: string; antwort: string; senden: boolean }>(null);
  const { fehler, beginnt, scheitert } = useFehlschlag(() => !detail.lies().veraltet);

  const antworte = async (antwort: (typeof ANTWORTEN)[number][0], zusage: Anlass["zusage"]) => {
    const schon = gegeben.current;
    if (schon?.id === id && schon.antwort === antwort && (schon.senden || !senden) && !kommentar.trim())
      return;
    beginnt();
    try {
      await befehle.einladung_beantworten({
        id,
        antwort,
        kommentar: kommentar.trim() || null,
        senden,
        konto,
      });
    } catch (e) {
      scheitert(e, `„${betreff}“ ist ${nicht(e)} beantwortet.`);
      return;
    }
    gegeben.current = { id, antwort, senden };
    gesichert();
    melde(senden ? "Die Antwort ist unterwegs." : "Im Kalender vermerkt.");
    const neu = { anlass: { ...a, zusage } };
    aendereZeile({ id, konto }, neu);
    detail.setze((d) => (d.id === id && d.wert ? { ...d, wert: { ...d.wert, ...neu } } : d));
    // What became of the appointment only the provider knows.
    void befehle.sync_zubehoer({ konto }).catch(() => undefined);
  };
  return (
    <section className="qd-block qd-einladung" aria-label="Einladung">
      <Ikone name="calendar-blank" />
      <div className="qd-einladung-was">
        <strong>
          {a.einladung ? ART[a.einladung] : "Termin"}
          {a.zusage && (a.beantwortbar || a.zusage !== "offen") && <small> · {ZUSAGE[a.zusage]}</small>}
        </strong>
        {a.start !== null && (
          <span>
            {zeitraum(a.start, a.ende)}
            {termin?.serie && " · Termin einer Serie"}
          </span>
        )}
        {a.ort && <span>{a.ort}</span>}
      </div>
      {a.beantwortbar && (
        <div className="qd-einladung-antwort">
          <div className="qd-einladung-knoepfe">
            {ANTWORTEN.map(([antwort, text, ikone, zusage]) => (
              <Knopf
                key={antwort}
                klein
                symbol={ikone}
                art={a.zusage === zusage ? "haupt" : "normal"}
                onClick={() => antworte(antwort, zusage)}
              >
                {text}
              </Knopf>
            ))}
          </div>
          <input
            className="qd-eingabe"
            aria-label="Kommentar an den Organisator"
            placeholder={
              senden ? "Kommentar an den Organisator" : "Ein Kommentar geht nur mit der Antwort hinaus"
            }
            disabled={!senden}
            value={kommentar}
            onChange={(e) => aendere({ kommentar: e.target.value })}
          />
          <Schalter an={senden} onAn={setSenden}>
            Antwort senden
          </Schalter>
        </div>
      )}
      {a.einladung === "absage" && termin?.entfaellt && (
        <Austragen termin={termin} konto={konto} danach={neu} />
      )}
      {fehler && <p className="qd-fehlertext">{fehler}</p>}
    </section>
  );
}
