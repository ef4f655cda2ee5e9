// What the user does to the folders of contacts, tasks and notes.

import { frage } from "../../teile/Dialog";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Menueeintrag } from "../../teile/Menue";
import { holeNachFehlschlag } from "../../zustand/takte";
import type { Bestand } from "./bestand";
import { fachVon, faecherMitRest, type Eintrag, type Fach } from "./fach";

/** One kind of entry as its folders see it. What a kind cannot do is missing. */
export interface Fachart<E extends Eintrag> {
  bestand: Bestand<E>;
  /** The name of the folders together: "Adressbücher". */
  name: string;
  /** The first row, which shows everything: "Alle Kontakte". */
  alle: string;
  symbol: string;
  /** Moves an entry into another folder of its account. */
  ablegen: (e: E, fach: Fach) => unknown;
  /** An entry can be taken out of its folder again where no folder is the default one. */
  auchOhne?: boolean;
  ordne?: (konto: string, kennungen: string[]) => Promise<unknown>;
  legeAn?: (konto: string, name: string) => Promise<Fach>;
  /** Where only some accounts take new folders. */
  nimmtNeue?: (konto: string) => boolean;
  entferne?: (fach: Fach) => Promise<unknown>;
}

export function nimmtNeue<E extends Eintrag>(art: Fachart<E>, konto: string): boolean {
  return art.legeAn !== undefined && (art.nimmtNeue?.(konto) ?? true);
}

export async function legeFachAn<E extends Eintrag>(art: Fachart<E>, konto: string, name: string) {
  const fach = await art.legeAn!(konto, name);
  if (fach.name !== name) melde(`„${name}“ gab es schon — der Ordner heißt „${fach.name}“.`);
  await art.bestand.lade();
  art.bestand.fach.setze(fach);
}

/** The folder of its own account in which an entry lies. */
function fachkennung<E extends Eintrag>(art: Fachart<E>, e: E): string {
  return fachVon(e, art.bestand.stand.lies().je?.[e.konto]?.faecher ?? [])?.id ?? "";
}

export function warumNichtHierher<E extends Eintrag>(art: Fachart<E>, e: E, fach: Fach): string | null {
  const name = `„${art.bestand.quelle.name(e)}“`;
  if (e.konto !== fach.konto) return `In ein anderes Postfach lässt sich ${name} nicht verschieben.`;
  return fachkennung(art, e) === fach.id ? `${name} liegt schon in „${fach.name}“.` : null;
}

/** Providers delete empty folders only. */
function istLeer<E extends Eintrag>(art: Fachart<E>, fach: Fach): boolean {
  const da = art.bestand.stand.lies().je?.[fach.konto]?.eintraege ?? [];
  return !da.some((e) => fachkennung(art, e) === fach.id);
}

export async function entferneFach<E extends Eintrag>(art: Fachart<E>, fach: Fach): Promise<void> {
  if (!istLeer(art, fach))
    return void melde(`„${fach.name}“ ist nicht leer. Verschieb oder lösche zuerst, was darin liegt.`);
  const antwort = await frage({
    titel: `„${fach.name}“ löschen?`,
    ja: "Ordner löschen",
    gefahr: true,
  });
  if (antwort !== "ja") return;
  try {
    await art.entferne!(fach);
    art.bestand.fach.setze((f) => (f?.id === fach.id && f.konto === fach.konto ? null : f));
  } catch (e) {
    meldeFehler(e);
    // Another device may have put something there, and the user has to see what it is.
    await holeNachFehlschlag(e, fach.konto);
  }
  await art.bestand.lade();
}

/** The folders that an entry can go to; empty when there is only one. */
export function ablagemenue<E extends Eintrag>(art: Fachart<E>, e: E): Menueeintrag[] {
  const k = art.bestand.stand.lies().je?.[e.konto];
  if (!k) return [];
  const faecher = art.auchOhne ? faecherMitRest(e.konto, k, true) : k.faecher;
  const hier = fachVon(e, faecher) ?? faecher.find((f) => !f.id);
  if (!faecher.some((f) => f !== hier)) return [];
  return [
    { ueberschrift: "Verschieben nach" },
    ...faecher.map((f) => ({
      text: f.name,
      an: f === hier,
      tu: () => f !== hier && art.ablegen(e, f),
    })),
  ];
}
