import { useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { zahl } from "../../grund/text";
import { Dialog } from "../../teile/Dialog";
import { Knopf } from "../../teile/Knopf";
import { Fehlerleiste, Gerippe } from "../../teile/Zustand";

function Text({ text, zitat }: { text: string; zitat?: string }) {
  const ab = zitat ? text.indexOf(zitat) : -1;
  if (ab < 0) return text;
  return (
    <>
      {text.slice(0, ab)}
      <mark>{zitat}</mark>
      {text.slice(ab + zitat!.length)}
    </>
  );
}

/** The message as it was written, a page at a time. */
function Nachricht({
  gespraech,
  nachricht,
  zitat,
  onSchliessen,
}: {
  gespraech: number;
  nachricht: number;
  zitat?: string;
  onSchliessen: () => void;
}) {
  const lies = (start: number) => befehle.agent_gedaechtnis_lesen({ gespraech, nachricht, start });
  const { wert, fehler, neu, aendere } = useLaden(`${gespraech} ${nachricht}`, () => lies(0));
  const [klage, setKlage] = useState<string | null>(null);
  const weiter = async () => {
    try {
      const seite = await lies(wert!.weiterAb!);
      setKlage(null);
      aendere((alt) => ({ ...seite, text: alt.text + seite.text }));
    } catch (e) {
      setKlage(fehlertext(e));
    }
  };
  return (
    <Dialog
      titel="Im Gespräch gesagt"
      breite={620}
      onSchliessen={onSchliessen}
      fuss={
        <>
          {wert?.weiterAb != null && (
            <Knopf className="qd-dialog-sonst" onClick={weiter}>
              Weiter
            </Knopf>
          )}
          <Knopf data-fokus onClick={onSchliessen}>
            Schließen
          </Knopf>
        </>
      }
    >
      <Fehlerleiste text={fehler ?? klage} onErneut={fehler ? neu : weiter} />
      {!wert && !fehler && <Gerippe zeilen={4} />}
      {wert && (
        <p className="qd-wortlaut" tabIndex={0}>
          <Text text={wert.text} zitat={zitat} />
        </p>
      )}
      {wert?.weiterAb != null && (
        <p className="qd-gedaechtnis-neben">
          {zahl(wert.weiterAb)} von {zahl(wert.gesamtZeichen)} Zeichen
        </p>
      )}
    </Dialog>
  );
}

/** Leads from what the assistant believes to what was really said. */
export function Nachlesen({
  children = "Im Gespräch nachlesen",
  ...quelle
}: {
  gespraech: number;
  nachricht: number;
  zitat?: string;
  children?: string;
}) {
  const [offen, setOffen] = useState(false);
  return (
    <>
      <Knopf klein art="leise" symbol="quotes" onClick={() => setOffen(true)}>
        {children}
      </Knopf>
      {offen && <Nachricht {...quelle} onSchliessen={() => setOffen(false)} />}
    </>
  );
}
