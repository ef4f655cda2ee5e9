import { befehle } from "../../befehle";
import { verfasse } from "../../teile/fenster";
import type { Aktionen } from "../../teile/aktionen";
import { frage } from "../../teile/Dialog";
import type { Kontakt } from "../../typen";
import { eigenesKonto } from "../../zustand/postfach";
import { schluessel } from "../ablage/aenderungen";
import { Bestand } from "../ablage/bestand";
import type { Fachart } from "../ablage/faecher";
import { fehltPostfach } from "../start/OhnePostfach";
import { alsEintrag } from "../../grund/namen";
import { bearbeite, neuerKontakt } from "./formular";

const sortiername = (k: Kontakt) => (k.name || k.firma || k.adressen[0] || "").trim();
const reihenfolge = new Intl.Collator("de");

/** The letter a contact stands under: "Özgür" under O, what begins with no letter under "#". */
export function anfangsbuchstabe(k: Kontakt): string {
  const erster = sortiername(k).normalize("NFD").charAt(0).toUpperCase();
  return /\p{L}/u.test(erster) ? erster : "#";
}

export const kontakte = new Bestand<Kontakt>({
  eintraege: (konto) => befehle.kontakte({ konto }),
  faecher: (konto) => befehle.kontaktordner({ konto }),
  suche: (suche, konto, ordner) => befehle.kontakte_suchen({ suche, ordner, konto }),
  vergleiche: (a, b) => reihenfolge.compare(sortiername(a), sortiername(b)),
  name: (k) => sortiername(k) || "Kontakt ohne Namen",
});

export const adressbuecher: Fachart<Kontakt> = {
  bestand: kontakte,
  name: "Adressbücher",
  alle: "Alle Kontakte",
  symbol: "address-book",
  ablegen: (k, fach) =>
    kontakte.schreibe(k, { ordner: fach.id }, (id) =>
      befehle.kontakt_verschieben({ id, nach: fach.id, konto: k.konto }),
    ),
  ordne: (konto, kennungen) => befehle.kontaktordner_rang({ kennungen, konto }),
};

export function schreibeAn(k: Kontakt, adresse = k.adressen[0]!): void {
  void verfasse({ an: alsEintrag({ name: k.name, email: adresse }), konto: eigenesKonto() });
}

export async function setzeBinIch(k: Kontakt, wert: boolean): Promise<void> {
  await kontakte.schreibe(k, { binIch: wert }, () => befehle.bin_ich_setzen({ adressen: k.adressen, wert }));
}

/** For all addresses of the contact; null forgets it. */
export async function setzeAnrede(k: Kontakt, anrede: "du" | "sie" | null): Promise<void> {
  await kontakte.schreibe(k, { anrede: anrede ?? "", anredeGesetzt: anrede !== null }, async () => {
    for (const adresse of k.adressen) {
      if (anrede) await befehle.anrede_setzen({ adresse, anrede, konto: k.konto });
      else await befehle.anrede_vergessen({ adresse, konto: k.konto });
    }
  });
}

async function entferne(k: Kontakt): Promise<void> {
  const antwort = await frage({
    titel: `„${sortiername(k) || "Kontakt"}“ löschen?`,
    text: "Der Kontakt wird auch beim Anbieter gelöscht.",
    ja: "Kontakt löschen",
    gefahr: true,
  });
  if (antwort === "ja")
    await kontakte.schreibe(k, null, (id) => befehle.kontakt_entfernen({ id, konto: k.konto }));
}

export const KONTAKTAKTIONEN: Aktionen<Kontakt> = [
  {
    name: "schreiben",
    text: "Neue Nachricht",
    symbol: "envelope-simple",
    geht: (k) => k.adressen.length > 0,
    tu: (k) => schreibeAn(k),
  },
  { name: "bearbeiten", text: "Bearbeiten", symbol: "pencil-simple", taste: "F2", tu: bearbeite },
  {
    name: "binIch",
    text: (k) => (k.binIch ? "Das bin ich nicht" : "Das bin ich"),
    symbol: "user-circle",
    geht: (k) => k.adressen.length > 0,
    tu: (k) => setzeBinIch(k, !k.binIch),
  },
  "trenner",
  { name: "entfernen", text: "Löschen …", symbol: "trash", taste: "Entf", gefahr: true, tu: entferne },
];

/** An empty form, for the address book that is shown. */
export function beginneKontakt(): void {
  if (fehltPostfach("Kontakte")) return;
  const fach = kontakte.fach.lies();
  neuerKontakt(fach?.konto ?? eigenesKonto(), fach?.id ?? "");
}

/** In the address book that is shown when it lies there: the next new one goes there, too. */
export function zeigeKontakt(konto: string, id: string): void {
  const name = schluessel({ konto, id });
  kontakte.fach.setze((fach) => (fach && kontakte.liegtIn(fach, kontakte.finde(name)) ? fach : null));
  kontakte.suche("");
  kontakte.wahl.setze(name);
}
