import { useEffect, useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { useJawort } from "../../teile/jawort";
import { Knopf } from "../../teile/Knopf";
import { ausgangVon, FREIGABEZEIT, kartenname, ZUSTAENDE, type Freigabe } from "./freigabe";
import { chat, ruhende, sende } from "./gespraech";
import { Rufangaben } from "./Rufangaben";
import { werkzeugname } from "./werkzeuge";
import "./Freigabekarte.css";

/** True until the time is over; then the component shows itself anew, also when the computer has slept meanwhile. */
function useRechtzeitig(bis: number): boolean {
  const [, setNeu] = useState(0);
  const rest = bis - Date.now();
  useEffect(() => {
    if (rest <= 0) return;
    const uhr = setInterval(() => setNeu((n) => n + 1), Math.min(rest + 50, 10_000));
    return () => clearInterval(uhr);
  }, [rest <= 0, bis]);
  return rest > 0;
}

function Freigabeknopf({ id }: { id: number }) {
  const { bereit, knopf } = useJawort(() =>
    sende(`Freigabe ${id}: ja bitte senden`, null, { gesehen: null }),
  );
  useEffect(() => {
    if (!bereit) return;
    ruhende.add(id);
    return () => void ruhende.delete(id);
  }, [bereit, id]);
  return (
    <Knopf klein art="haupt" {...knopf}>
      Freigeben
    </Knopf>
  );
}

/** Shows exactly what will be done, and asks for it. */
export function Freigabekarte({ freigabe: f }: { freigabe: Freigabe }) {
  const aktion = useSpeicher(chat, (c) => c.stand?.aktionen.find((a) => a.id === f.id));
  const rechtzeitig = useRechtzeitig(f.zeit + FREIGABEZEIT);
  const wartet = aktion?.status === "freigabe";
  const fragt = wartet && rechtzeitig;
  const zustand = !aktion
    ? { text: "älterer Vorgang", symbol: "clock" }
    : wartet && !rechtzeitig
      ? ZUSTAENDE.abgelaufen!
      : (ZUSTAENDE[aktion.status] ?? { text: aktion.status, symbol: "info" });
  const ausgang = ausgangVon(f, aktion);

  const inhalt = <Rufangaben argumente={f.argumente} />;
  const verfallen = aktion?.status === "abgelaufen" || (wartet && !rechtzeitig);
  const offen = fragt || verfallen;
  const kopf = (
    <>
      <Ikone name={zustand.symbol} />
      <strong>{offen ? werkzeugname(f.werkzeug, f.argumente) : kartenname(f)}</strong>
      <span className={klassen("qd-freigabezustand", zustand.art && `qd-${zustand.art}`)}>
        {zustand.text}
      </span>
    </>
  );
  // Decided cards are closed, and tell all the same what has happened and what hasn't.
  if (!offen)
    return (
      <details className="qd-freigabekarte">
        <summary>
          {kopf}
          {ausgang && <small>{ausgang}</small>}
        </summary>
        {inhalt}
      </details>
    );
  return (
    <section
      className={klassen("qd-freigabekarte", fragt && "qd-fragt")}
      data-frage
      aria-label={`Freigabe ${f.id}: ${werkzeugname(f.werkzeug, f.argumente)}`}
    >
      <header>{kopf}</header>
      {inhalt}
      <footer>
        <Knopf klein onClick={() => sende(`Freigabe ${f.id}: nein`)}>
          Ablehnen
        </Knopf>
        {fragt ? (
          <Freigabeknopf id={f.id} />
        ) : (
          <Knopf klein onClick={() => sende(`Freigabe ${f.id}: neu vorbereiten`)}>
            Neu vorbereiten
          </Knopf>
        )}
      </footer>
    </section>
  );
}
