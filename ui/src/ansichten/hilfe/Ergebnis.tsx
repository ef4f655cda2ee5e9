import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { Antwortknopf } from "../../teile/Antwortknopf";
import { Knopf } from "../../teile/Knopf";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { Modelltext } from "../../teile/modell/Modelltext";
import type { NachrichtVoll } from "../../typen";
import type { Hilfsergebnis } from "../../typenDienste";
import { eigenesKonto, kenneKonten } from "../../zustand/postfach";
import { merkeDazu } from "../aufgaben/ausNachricht";
import { Kasten } from "./Kasten";
import { Signaturkontakt } from "./Signaturkontakt";
import { fristtag, terminzeit } from "./terminzeit";

type Einfaches = Exclude<Hilfsergebnis, { kind: "options" | "drafts" }>;

interface Eigenschaften<E> {
  n: NachrichtVoll;
  konto: string;
  ergebnis: E;
}

/** What a help has found, with the way to go on from there. */
export function Ergebnis({
  n,
  konto,
  ergebnis: e,
  onSchliessen,
}: Eigenschaften<Einfaches> & { onSchliessen: () => void }) {
  const { titel, inhalt } = ((): { titel: string; inhalt: React.ReactNode } => {
    switch (e.kind) {
      case "tasks":
        return { titel: "Aufgaben", inhalt: <Aufgaben n={n} konto={konto} ergebnis={e} /> };
      case "meeting":
        return { titel: e.title, inhalt: <Terminwahl n={n} konto={konto} ergebnis={e} /> };
      case "context":
        return {
          titel: "Einordnung",
          inhalt: (
            <>
              <p>{e.note}</p>
              <ul>
                {e.points.map((p, i) => (
                  <li key={i}>{p}</li>
                ))}
              </ul>
            </>
          ),
        };
      case "translation":
        return { titel: "Übersetzung", inhalt: <Modelltext text={e.text} pruefen={e.zuPruefen} /> };
      case "reply":
        return { titel: e.subject, inhalt: <Modelltext text={e.text} pruefen={e.zuPruefen} /> };
      case "contact":
        return {
          titel: "Kontakt aus der Signatur",
          inhalt: <Signaturkontakt id={n.id} konto={konto} kontakt={e.kontakt} />,
        };
    }
  })();
  return (
    <Kasten titel={titel} onSchliessen={onSchliessen}>
      {inhalt}
    </Kasten>
  );
}

function Aufgaben({ n, konto, ergebnis }: Eigenschaften<Extract<Einfaches, { kind: "tasks" }>>) {
  const { wert: da, neu } = useLaden(n.id, () => befehle.aufgaben_zu_nachricht({ nachricht: n.id, konto }));
  if (!ergebnis.tasks.length) return <p>Aus dieser Nachricht folgt für dich keine Aufgabe.</p>;
  const uebernimm = ({ title, due }: { title: string; due: string }) =>
    merkeDazu(title, { id: n.id, konto }, fristtag(due, n.receivedAt)).then(neu, meldeFehler);
  return (
    <ul className="qd-hilfe-liste">
      {ergebnis.tasks.map((a, i) => (
        <li key={i}>
          <span>
            {a.title}
            <small>{a.due}</small>
          </span>
          {da?.some((b) => b.titel === a.title) ? (
            <small>Eingetragen</small>
          ) : (
            <Antwortknopf klein disabled={!da} onClick={() => uebernimm(a)}>
              Übernehmen
            </Antwortknopf>
          )}
        </li>
      ))}
    </ul>
  );
}

function Terminwahl({ n, konto, ergebnis: e }: Eigenschaften<Extract<Einfaches, { kind: "meeting" }>>) {
  return (
    <>
      <p>{e.note}</p>
      <div className="qd-knopfreihe">
        {e.slots.map((slot, i) => (
          <Knopf
            key={i}
            klein
            symbol="calendar-plus"
            onClick={async () => {
              const { neuerTermin } = await import("../kalender/editor");
              await kenneKonten();
              const zeit = terminzeit(slot, n.receivedAt);
              neuerTermin({ titel: e.title, konto: eigenesKonto(konto), ...zeit });
              // The form begins with today, which is not what the button has said.
              if (!zeit)
                melde(`„${slot}“ steht noch nicht im Termin: Bitte trag die Zeit selbst ein.`, "fehler");
            }}
          >
            {slot}
          </Knopf>
        ))}
      </div>
    </>
  );
}
