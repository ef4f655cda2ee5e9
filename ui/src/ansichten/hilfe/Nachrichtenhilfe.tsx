import { useEffect, useLayoutEffect, useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Knopf } from "../../teile/Knopf";
import { Namensfrage } from "../../teile/Namensfrage";
import { zeigeMenue } from "../../teile/Menue";
import type { NachrichtVoll } from "../../typen";
import type { Einschaetzung, Hilfsauftrag, Hilfsergebnis } from "../../typenDienste";
import { hatModell, pruefeModell } from "../../zustand/modell";
import { merkeEinschaetzung } from "../post/liste";
import { Antworthilfe } from "./Antworthilfe";
import { Ergebnis } from "./Ergebnis";
import { Stillstand } from "./Stillstand";
import { Fragestand, useFrage } from "../../teile/modell/useFrage";
import "./Hilfe.css";

interface Hilfe {
  text: string;
  symbol: string;
  /** What the user reads meanwhile. */
  was: string;
  task: Hilfsauftrag;
}

const VORN: readonly Hilfe[] = [
  {
    text: "Antwort vorbereiten",
    symbol: "arrow-bend-up-left",
    was: "Die Nachricht wird gelesen",
    task: { art: "options" },
  },
  { text: "Aufgaben", symbol: "check-square", was: "Aufgaben werden gesucht", task: { art: "tasks" } },
  { text: "Termin", symbol: "calendar-plus", was: "Ein Termin wird gesucht", task: { art: "meeting" } },
];

const uebersetzung = (target: string): Hilfe => ({
  text: `Übersetzen: ${target}`,
  symbol: "translate",
  was: "Die Nachricht wird übersetzt",
  task: { art: "translation", target },
});
const entwuerfe = (tone: "freundlich" | "sachlich"): Hilfe => ({
  text: `Entwürfe, ${tone}`,
  symbol: "pencil-simple-line",
  was: "Entwürfe werden geschrieben",
  task: { art: "drafts", tone },
});

const WEITERE: readonly (Hilfe | "trenner" | "sprache")[] = [
  entwuerfe("freundlich"),
  entwuerfe("sachlich"),
  "trenner",
  { text: "Einordnen", symbol: "compass", was: "Die Nachricht wird eingeordnet", task: { art: "context" } },
  ...["Deutsch", "Englisch", "Französisch"].map(uebersetzung),
  "sprache",
  "trenner",
  {
    text: "Kontakt aus Signatur",
    symbol: "address-book",
    was: "Die Signatur wird gelesen",
    task: { art: "contact" },
  },
];

/** What a language model makes of the open message. */
export function Nachrichtenhilfe({ n, konto }: { n: NachrichtVoll; konto: string }) {
  const da = useSpeicher(hatModell);
  useEffect(pruefeModell, []);
  return da && <Hilfe key={`${konto}/${n.id}`} n={n} konto={konto} />;
}

function Hilfe({ n, konto }: { n: NachrichtVoll; konto: string }) {
  const [sprachfrage, setSprachfrage] = useState(false);
  const einschaetzung = useFrage<Einschaetzung>();
  const hilfe = useFrage<Hilfsergebnis>();
  const schaetze = (erzwingen: boolean, leise = false) =>
    einschaetzung.stelle(
      "Die Nachricht wird zusammengefasst",
      (ki) => ki.assist({ id: n.id, konto, erzwingen }),
      leise,
    );
  const bitte = (h: Hilfe) => hilfe.stelle(h.was, (ki) => ki.assist_task({ id: n.id, konto, task: h.task }));
  // Who comes back to it may have changed the settings meanwhile.
  // eslint-disable-next-line react-hooks/exhaustive-deps
  useLayoutEffect(() => schaetze(false, einschaetzung.wert !== null), []);

  const e = einschaetzung.wert;
  useEffect(() => {
    if (e && !e.uebergangen) merkeEinschaetzung({ id: n.id, konto }, e);
  }, [e, n.id, konto]);
  // What is known comes at once and takes the room it needs.
  const gleichDa = e !== null && (e.ausAblage || e.uebergangen !== null);
  const aus = e?.abgeschaltet;
  return (
    <section className="qd-block qd-hilfe" aria-label="Assistent">
      <div className={klassen("qd-hilfe-blatt", !e?.uebergangen && "qd-nebeneinander")}>
        <Stillstand an={!gleichDa}>
          {einschaetzung.fehler === null ? (
            <Fragestand frage={einschaetzung} liste />
          ) : (
            // Nobody has asked for it, so it raises no alarm.
            <p className="qd-hilfe-uebergangen">{einschaetzung.fehler.satz}</p>
          )}
          {e?.uebergangen && (
            <p className="qd-hilfe-uebergangen">
              {e.uebergangen}
              {!aus && (
                <Knopf klein art="leise" onClick={() => schaetze(true)}>
                  Trotzdem einschätzen
                </Knopf>
              )}
            </p>
          )}
          {e && !e.uebergangen && <Kurzfassung e={e} />}
          {!e && !einschaetzung.wartet && (
            <Knopf klein symbol="list-bullets" onClick={() => schaetze(true)}>
              Zusammenfassen
            </Knopf>
          )}
        </Stillstand>
        {!aus && (
          <div className="qd-hilfe-taten">
            {VORN.map((h) => (
              <Knopf key={h.text} klein art="leise" symbol={h.symbol} onClick={() => bitte(h)}>
                {h.text}
              </Knopf>
            ))}
            <Knopf
              klein
              art="leise"
              symbol="dots-three"
              onClick={(ev) =>
                zeigeMenue(
                  ev,
                  WEITERE.map((h) => {
                    if (h === "trenner") return h;
                    if (h === "sprache")
                      return { text: "Übersetzen …", symbol: "translate", tu: () => setSprachfrage(true) };
                    return { text: h.text, symbol: h.symbol, tu: () => bitte(h) };
                  }),
                )
              }
            >
              Mehr
            </Knopf>
          </div>
        )}
      </div>
      {sprachfrage && (
        <Namensfrage
          titel="In welche Sprache?"
          feld="Sprache"
          ja="Übersetzen"
          lege={async (sprache) => bitte(uebersetzung(sprache))}
          onSchliessen={() => setSprachfrage(false)}
        />
      )}
      <Fragestand frage={hilfe} />
      {hilfe.wert &&
        (hilfe.wert.kind === "options" || hilfe.wert.kind === "drafts" ? (
          <Antworthilfe n={n} konto={konto} vorschlag={hilfe.wert} onSchliessen={hilfe.raeume} />
        ) : (
          <Ergebnis n={n} konto={konto} ergebnis={hilfe.wert} onSchliessen={hilfe.raeume} />
        ))}
    </section>
  );
}

function Kurzfassung({ e }: { e: Einschaetzung }) {
  return (
    <>
      <p className="qd-hilfe-kopf">
        <strong className={klassen("qd-dringlich", `qd-dringlich-${e.priority.toLowerCase()}`)}>
          {e.priority}
        </strong>
        {e.needsReply && <span>Antwort erwartet</span>}
      </p>
      <ul>
        {e.bullets
          .filter((b) => b.trim())
          .map((b, i) => (
            <li key={i}>{b}</li>
          ))}
      </ul>
    </>
  );
}
