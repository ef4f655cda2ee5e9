import { useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { Anmeldeweg } from "../../teile/Anmeldeweg";
import { Dialog } from "../../teile/Dialog";
import { Knopf } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import type { Ordner } from "../../typen";
import { Ordnerwahl } from "./Ordnerwahl";

/** Makes a rule at the provider: mail from this sender goes to a folder. */
export function Regeldialog({
  konto,
  von,
  onSchliessen,
}: {
  konto: string;
  von: string;
  onSchliessen: () => void;
}) {
  const [ziel, setZiel] = useState<Ordner | null>(null);
  const [fehler, setFehler] = useState<unknown>(null);

  if (!ziel) {
    return (
      <Ordnerwahl
        titel={`Nachrichten von ${von} ablegen in`}
        konto={konto}
        onWahl={setZiel}
        onSchliessen={onSchliessen}
      />
    );
  }
  const wirftWeg = ziel.role === "trash" || ziel.role === "junk";
  const lege = async () => {
    try {
      await befehle.regel_anlegen({ konto, name: `Von ${von} nach ${ziel.name}`, von, ziel: ziel.id });
      melde("Die Regel ist angelegt.");
      onSchliessen();
    } catch (e) {
      setFehler(e);
    }
  };
  return (
    <Dialog
      titel="Regel anlegen?"
      onSchliessen={onSchliessen}
      fuss={
        <>
          <Knopf data-fokus={wirftWeg || undefined} onClick={onSchliessen}>
            Abbrechen
          </Knopf>
          <Knopf art="haupt" data-fokus={!wirftWeg || undefined} onClick={lege}>
            {fehler ? "Noch einmal versuchen" : "Regel anlegen"}
          </Knopf>
        </>
      }
    >
      Neue Nachrichten von {von} landen künftig in „{ziel.name}“. Eine Regel, die sie alle woanders ablegt,
      gilt für sie dann nicht mehr.
      {!!fehler && <p className="qd-fehlertext">{fehlertext(fehler)}</p>}
      <Anmeldeweg fehler={fehler} />
    </Dialog>
  );
}
