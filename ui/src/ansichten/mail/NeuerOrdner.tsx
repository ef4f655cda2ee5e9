import { useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { Dialog } from "../../teile/Dialog";
import { Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import type { Ordner } from "../../typen";
import { ladeOrdner } from "../../zustand/postfach";
import { klappeOrdner } from "./ordnerTaten";

export function NeuerOrdner({
  konto,
  eltern,
  onSchliessen,
}: {
  konto: string;
  eltern: Ordner | null;
  onSchliessen: () => void;
}) {
  const [name, setName] = useState("");
  const [fehler, setFehler] = useState<string | null>(null);
  const [arbeitet, arbeite] = useArbeit();

  const lege = async () => {
    try {
      await befehle.ordner_anlegen({ name: name.trim(), eltern: eltern?.id, konto });
      if (eltern) klappeOrdner(eltern.id, true);
      await ladeOrdner(konto);
      onSchliessen();
    } catch (e) {
      setFehler(fehlertext(e));
    }
  };
  return (
    <Dialog
      titel={eltern ? `Neuer Ordner in „${eltern.name}“` : "Neuer Ordner"}
      onSchliessen={onSchliessen}
      onSenden={() => name.trim() && !arbeitet && arbeite(lege)}
      fuss={
        <>
          <Knopf onClick={onSchliessen}>Abbrechen</Knopf>
          <Knopf art="haupt" type="submit" disabled={!name.trim() || arbeitet}>
            Anlegen
          </Knopf>
        </>
      }
    >
      <Textfeld name="Name" wert={name} onWert={setName} fehler={fehler} data-fokus />
    </Dialog>
  );
}
