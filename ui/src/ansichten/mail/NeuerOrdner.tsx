import { befehle } from "../../befehle";
import { Namensfrage } from "../../teile/Namensfrage";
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
  return (
    <Namensfrage
      titel={eltern ? `Neuer Ordner in „${eltern.name}“` : "Neuer Ordner"}
      onSchliessen={onSchliessen}
      lege={async (name) => {
        await befehle.ordner_anlegen({ name, eltern: eltern?.id, konto });
        if (eltern) klappeOrdner(eltern.id, true);
        await ladeOrdner(konto);
      }}
    />
  );
}
