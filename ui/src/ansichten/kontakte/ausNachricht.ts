import { befehle } from "../../befehle";
import { imHauptfenster } from "../../grund/hauptfenster";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Adresse, Kontakt } from "../../typen";
import { zeige } from "../../zustand/weg";
import { schluessel } from "../ablage/aenderungen";
import { bearbeite, verlasse } from "./formular";
import { kontakte, zeigeKontakt } from "./kontakte";

export async function oeffneKontakt(k: Pick<Kontakt, "konto" | "id">): Promise<boolean> {
  if (!(await verlasse())) return false;
  zeigeKontakt(k.konto, k.id);
  zeige("kontakte");
  return true;
}

/** Keeps whom a message names in the address book. False when it was refused. */
export async function legeKontaktAn({ name, email }: Adresse, konto: string): Promise<boolean> {
  try {
    const id = await befehle.kontakt_speichern({
      name: name || email,
      adressen: [email],
      telefone: [],
      konto,
    });
    const ergaenze = async () => {
      await kontakte.lade();
      if (!(await oeffneKontakt({ konto, id }))) return;
      const k = kontakte.finde(schluessel({ konto, id }));
      if (k) bearbeite(k);
    };
    melde("Im Adressbuch angelegt.", "gut", {
      tat: imHauptfenster() ? { text: "Ergänzen", tu: () => void ergaenze() } : undefined,
    });
    return true;
  } catch (e) {
    meldeFehler(e);
    return false;
  }
}
