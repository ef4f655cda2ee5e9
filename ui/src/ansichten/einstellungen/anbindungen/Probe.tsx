import { useState } from "react";
import { fehlertext } from "../../../aufruf";
import { befehle } from "../../../befehle";
import { beispiel } from "../../../grund/argumente";
import { Dialog } from "../../../teile/Dialog";
import { Jsonfeld } from "../../../teile/Jsonfeld";
import { Knopf, useArbeit } from "../../../teile/Knopf";
import { Leiste } from "../../../teile/Zustand";
import type { Anbindungswerkzeug } from "../../../typenDienste";

/** Calls a reading tool as it is saved, and shows what the assistant would get. */
export function Probe({
  verbindung,
  werkzeug,
  onSchliessen,
}: {
  verbindung: string;
  werkzeug: Anbindungswerkzeug;
  onSchliessen: () => void;
}) {
  const [argumente, setArgumente] = useState<unknown>(() => beispiel(werkzeug.schema));
  const [ergebnis, setErgebnis] = useState<string | null>(null);
  const [fehler, setFehler] = useState<string | null>(null);
  const [arbeitet, arbeite] = useArbeit();
  const rufe = async () => {
    setFehler(null);
    setErgebnis(null);
    try {
      const antwort = await befehle.anbindung_pruefen({
        kennung: verbindung,
        werkzeug: werkzeug.kennung,
        argumente: argumente as Record<string, unknown>,
      });
      setErgebnis(JSON.stringify(antwort, null, 2));
    } catch (e) {
      setFehler(fehlertext(e));
    }
  };
  return (
    <Dialog
      titel={`Probe: ${werkzeug.beschreibung}`}
      breite={640}
      onSchliessen={onSchliessen}
      onSenden={() => arbeite(rufe)}
      fuss={
        <>
          <Knopf onClick={onSchliessen}>Schließen</Knopf>
          <Knopf type="submit" art="haupt" beschaeftigt={arbeitet}>
            {arbeitet ? "Wird ausprobiert …" : "Ausprobieren"}
          </Knopf>
        </>
      }
    >
      <Jsonfeld name="Argumente" wert={argumente} onWert={setArgumente} />
      {fehler && <Leiste art="fehler">{fehler}</Leiste>}
      {ergebnis !== null && <pre className="qd-ergebnis">{ergebnis}</pre>}
    </Dialog>
  );
}
