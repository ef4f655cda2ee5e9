import { befehle } from "../../befehle";
import { imHauptfenster } from "../../grund/hauptfenster";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Adresse, Kontakt } from "../../typen";
import { eigenesKonto, kenneKonten } from "../../zustand/postfach";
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

/** Whom a message names. Beside a shared mailbox the user has his own address book, too. */
export async function kontaktZu(adresse: string, postfach: string): Promise<Kontakt | null> {
  await kenneKonten();
  const buecher = new Set([eigenesKonto(postfach), postfach]);
  const alle = await Promise.all([...buecher].map((konto) => befehle.kontakt_zu_adresse({ adresse, konto })));
  return alle.find((k) => k) ?? null;
}

/** Keeps whom a message names in the user's own address book. False when it was refused. */
export async function legeKontaktAn({ name, email }: Adresse, postfach: string): Promise<boolean> {
  try {
    await kenneKonten();
    const konto = eigenesKonto(postfach);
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
