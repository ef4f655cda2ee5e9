import { useState } from "react";
import { zahl } from "../../grund/text";
import { langzeit, useHeute, vollesDatum } from "../../grund/zeit";
import type { Adresse, NachrichtVoll } from "../../typen";
import { useNamen } from "../../zustand/namen";
import { Adresskarte } from "../kontakte/Adresskarte";
import { Kategoriemarken } from "./Kategorien";
import "./Nachrichtkopf.css";

/** So many recipients stand there before the rest hides behind a button. */
const SICHTBAR = 6;
/** And of very many no more than so many more at a time. */
const STUECK = 300;

export function Nachrichtkopf({ n, konto }: { n: NachrichtVoll; konto: string }) {
  useHeute(); // times of today look different tomorrow
  const [karte, setKarte] = useState<Adresse | null>(null);
  const namen = useNamen();
  // Own mail often comes back without the name.
  const wer = (n.fromLabel === n.fromEmail && namen(n.fromEmail)) || n.fromLabel;
  const absender = { name: wer, email: n.fromEmail };
  return (
    <header className="qd-nachrichtkopf">
      <h1 title={n.subject}>{n.subject || "(ohne Betreff)"}</h1>
      {n.kategorien.length > 0 && (
        <div className="qd-nachrichtkopf-marken">
          <Kategoriemarken namen={n.kategorien} />
        </div>
      )}
      <div className="qd-nachrichtkopf-wer">
        <div className="qd-absender">
          <button type="button" onClick={() => setKarte(absender)}>
            <strong>{wer}</strong>
            {n.fromEmail && n.fromEmail !== wer && <span>{n.fromEmail}</span>}
          </button>
          <time title={vollesDatum(n.receivedAt)}>{langzeit(n.receivedAt)}</time>
        </div>
        <Empfaenger name="An" liste={n.anListe} onWahl={setKarte} />
        <Empfaenger name="Cc" liste={n.ccListe} onWahl={setKarte} />
        <Empfaenger name="Bcc" liste={n.bccListe} onWahl={setKarte} />
      </div>
      {karte && <Adresskarte adresse={karte} konto={konto} onSchliessen={() => setKarte(null)} />}
    </header>
  );
}

function Empfaenger({
  name,
  liste,
  onWahl,
}: {
  name: string;
  liste: Adresse[];
  onWahl: (a: Adresse) => void;
}) {
  const [anzahl, setAnzahl] = useState(SICHTBAR);
  const namen = useNamen();
  if (!liste.length) return null;
  const gezeigt = liste.slice(0, anzahl);
  const rest = liste.length - gezeigt.length;
  return (
    <div className="qd-empfaenger">
      <span>{name}</span>
      <div>
        {gezeigt.map((a, i) => (
          <button key={i} type="button" title={a.email} onClick={() => onWahl(a)}>
            {a.name || namen(a.email) || a.email}
          </button>
        ))}
        {liste.length > SICHTBAR && (
          <button
            type="button"
            className="qd-mehr"
            aria-expanded={anzahl > SICHTBAR}
            onClick={() => setAnzahl(rest ? anzahl + STUECK : SICHTBAR)}
          >
            {rest ? `und ${zahl(rest)} weitere` : "weniger"}
          </button>
        )}
      </div>
    </div>
  );
}
