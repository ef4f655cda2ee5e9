import { useState } from "react";
import { Dialog } from "../../teile/Dialog";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";

const NEU = 0;

/** Asks for one of the threads, for a title, or for either. */
export function Fadenfrage({
  titel,
  text,
  ja,
  ziele = [],
  mitTitel,
  wert = "",
  tu,
  onSchliessen,
}: {
  titel: string;
  text?: string;
  ja: string;
  ziele?: readonly { id: number; titel: string }[];
  /** A new title is an answer, too. */
  mitTitel?: boolean;
  wert?: string;
  /** With the id of a thread or with a title; answers why it was refused. */
  tu: (wahl: number | string) => Promise<string | null>;
  onSchliessen: () => void;
}) {
  const [ziel, setZiel] = useState(ziele[0]?.id ?? NEU);
  const [name, setName] = useState(wert);
  const [klage, setKlage] = useState<string | null>(null);
  const [arbeitet, arbeite] = useArbeit();
  const fertig = ziel !== NEU || name.trim() !== "";
  const sende = async () => {
    const grund = await tu(ziel || name.trim());
    if (grund) setKlage(grund);
    else onSchliessen();
  };
  const wahl = ziele.map((z) => [z.id, z.titel] as const);
  return (
    <Dialog
      titel={titel}
      onSchliessen={onSchliessen}
      onSenden={() => fertig && arbeite(sende)}
      fuss={
        <>
          <Knopf onClick={onSchliessen}>Abbrechen</Knopf>
          <Knopf art="haupt" type="submit" disabled={!fertig} beschaeftigt={arbeitet}>
            {ja}
          </Knopf>
        </>
      }
    >
      {text && <p>{text}</p>}
      {wahl.length > 0 && (
        <Auswahl
          name="Themenfaden"
          wert={ziel}
          wahl={mitTitel ? [...wahl, [NEU, "Neuer Themenfaden …"]] : wahl}
          onWert={setZiel}
        />
      )}
      {ziel === NEU && <Textfeld name="Titel" maxLength={120} wert={name} onWert={setName} data-fokus />}
      {klage && <Leiste art="fehler">{klage}</Leiste>}
    </Dialog>
  );
}
