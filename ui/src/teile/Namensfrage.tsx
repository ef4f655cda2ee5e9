import { useState } from "react";
import { fehlertext } from "../aufruf";
import { Anmeldeweg } from "./Anmeldeweg";
import { Dialog } from "./Dialog";
import { Textfeld } from "./Feld";
import { Knopf, useArbeit } from "./Knopf";

/** Asks for a name, mostly of something new, and shows why the program refuses it. */
export function Namensfrage({
  titel,
  feld = "Name",
  ja = "Anlegen",
  lege,
  onSchliessen,
}: {
  titel: string;
  feld?: string;
  ja?: string;
  lege: (name: string) => Promise<unknown>;
  onSchliessen: () => void;
}) {
  const [name, setName] = useState("");
  const [fehler, setFehler] = useState<unknown>(null);
  const [arbeitet, arbeite] = useArbeit();
  const legeAn = async () => {
    try {
      await lege(name.trim());
      onSchliessen();
    } catch (e) {
      setFehler(e);
    }
  };
  return (
    <Dialog
      titel={titel}
      onSchliessen={onSchliessen}
      onSenden={() => name.trim() && arbeite(legeAn)}
      fuss={
        <>
          <Knopf onClick={onSchliessen}>Abbrechen</Knopf>
          <Knopf art="haupt" type="submit" disabled={!name.trim()} beschaeftigt={arbeitet}>
            {ja}
          </Knopf>
        </>
      }
    >
      <Textfeld
        name={feld}
        wert={name}
        onWert={setName}
        fehler={fehler ? fehlertext(fehler) : null}
        data-fokus
      />
      <Anmeldeweg fehler={fehler} />
    </Dialog>
  );
}
