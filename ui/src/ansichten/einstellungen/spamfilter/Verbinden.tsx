import { useRef, useState } from "react";
import { fehlertext } from "../../../aufruf";
import { useGeheimnis, useUnfertig } from "../../../grund/getipptes";
import { Abschnitt } from "../../../teile/Abschnitt";
import { Textfeld } from "../../../teile/Feld";
import { Knopf } from "../../../teile/Knopf";
import { adresse, ladeSeite } from "./filter";

/** Connects the mailbox with the filter: by a confirmation in the browser, or with a key for this session. */
export function Verbinden({ server, onVerbunden }: { server: string; onVerbunden: () => void }) {
  const {
    wert: { eingabe },
    aendere,
    gesichert,
  } = useUnfertig("sperrwerk", { eingabe: server });
  const [schluessel, setSchluessel] = useGeheimnis("sperrwerk");
  const [wartet, setWartet] = useState(false);
  const [fehler, setFehler] = useState<string | null>(null);
  const versuch = useRef(0);

  // Whoever has closed the page in the browser tries again. Only the newest try counts.
  const verbinde = async (werkzeug: "anmelden" | "verbinden", weiteres: Record<string, unknown> = {}) => {
    const meiner = ++versuch.current;
    setFehler(null);
    setWartet(werkzeug === "anmelden");
    try {
      await ladeSeite(werkzeug, { server: adresse(eingabe), ...weiteres });
      gesichert();
      setSchluessel("");
      onVerbunden();
    } catch (e) {
      if (meiner === versuch.current) setFehler(fehlertext(e));
    }
    if (meiner === versuch.current) setWartet(false);
  };
  return (
    <>
      <Abschnitt
        titel="Mit Sperrwerk verbinden"
        text="Sperrwerk hält verdächtige Nachrichten für dein Postfach zurück. Nach der Bestätigung im Browser gilt die Verbindung 30 Tage."
      >
        <form
          className="qd-eingabereihe"
          onSubmit={(e) => {
            e.preventDefault();
            if (eingabe.trim()) void verbinde("anmelden");
          }}
        >
          <Textfeld
            name="Serveradresse"
            placeholder="https://filter.firma.de"
            wert={eingabe}
            onWert={(neu) => aendere({ eingabe: neu })}
          />
          <Knopf type="submit" art="haupt" disabled={!eingabe.trim()}>
            {wartet ? "Browser erneut öffnen" : "Im Browser anmelden"}
          </Knopf>
        </form>
        {wartet && <p role="status">Bitte bestätige die Anmeldung im Browser.</p>}
        {fehler && (
          <p className="qd-fehlertext" role="alert">
            {fehler}
          </p>
        )}
      </Abschnitt>
      <Abschnitt
        titel="Mit einem Postfachschlüssel"
        text="Wenn die Anmeldung im Browser nicht möglich ist. Der Schlüssel wird nicht gespeichert und gilt, bis QXV Vemra beendet wird."
      >
        <form
          className="qd-eingabereihe"
          onSubmit={(e) => {
            e.preventDefault();
            if (eingabe.trim() && schluessel) void verbinde("verbinden", { token: schluessel.trim() });
          }}
        >
          <Textfeld
            name="Postfachschlüssel"
            type="password"
            autoComplete="off"
            wert={schluessel}
            onWert={setSchluessel}
          />
          <Knopf type="submit" disabled={!eingabe.trim() || !schluessel.trim()}>
            Verbinden
          </Knopf>
        </form>
      </Abschnitt>
    </>
  );
}
