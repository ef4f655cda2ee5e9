import { Ablehnung, nicht } from "../../aufruf";
import {
  begonnene,
  leere,
  liegengebliebene,
  merke,
  setzeFort,
  vergissLiegengebliebenes,
} from "../../grund/getipptes";
import { beiNeuem } from "../../neues";
import { meldeFehler } from "../../teile/Meldungen";
import type { Angebot } from "../../zustand/angebote";
import type { Formular as Kontaktformular } from "../kontakte/formular";
import { postfaecher } from "../../zustand/postfach";
import { weg, zeige } from "../../zustand/weg";

/** A form that belongs to a mailbox, which may have gone since. */
const ABWESENHEIT = "felder abwesenheit ";

const namen = (f?: Kontaktformular | null): string[] =>
  f ? [f.angaben.name.trim() || "(ohne Namen)", ...namen(f.davor)] : [];

/** Forms that a user may have left half filled: how their names begin, what they are, and where they stand. */
const FORMULARE: readonly (readonly [
  name: string,
  was: (inhalt: unknown) => string,
  ansicht: string,
  seite?: string,
])[] = [
  ["kontakt", (f) => `Kontakt: ${namen(f as Kontaktformular).join(", ")}`, "kontakte"],
  ["felder signatur", () => "Signatur", "einstellungen", "signaturen"],
  [ABWESENHEIT, () => "Abwesenheit", "einstellungen", "abwesenheit"],
  ["verbindung", () => "Verbindung zu einem System deiner Firma", "einstellungen", "anbindungen"],
  ["felder assistentenstil", () => "Stil des Assistenten", "einstellungen", "assistent"],
  ["felder nie zusammenfassen", () => "Absender unter „Nie zusammenfassen“", "einstellungen", "ki"],
  ["felder rueckmeldung", () => "Rückmeldung", "einstellungen", "ansicht"],
];

/** What the main window offers to go on with. Other forms are single lines that stand where they were. */
export function angeboteAus(formulare: ReadonlyMap<string, unknown>): Angebot[] {
  return [...formulare].flatMap(([name, inhalt]) => {
    const art = FORMULARE.find(([anfang]) => name.startsWith(anfang));
    if (!art) return [];
    const [, was, ansicht, seite] = art;
    return {
      schluessel: `formular/${name}`,
      text: `Nicht gespeichert: ${was(inhalt)}`,
      weiter: () => {
        setzeFort(name);
        zeige(ansicht, seite);
      },
      verwirf: () => leere(name),
    };
  });
}

/** Whoever stands before a form needs no offer to go there, and nobody can go to one whose mailbox was removed. */
export function vergissGesehene(): () => void {
  const sieh = () => {
    const hier = weg.lies();
    const { konten } = postfaecher.lies();
    for (const name of liegengebliebene.lies().keys()) {
      if (konten && name.startsWith(ABWESENHEIT) && !konten.some((k) => name === ABWESENHEIT + k.adresse))
        leere(name);
      const art = FORMULARE.find(([anfang]) => name.startsWith(anfang));
      if (art && art[2] === hier.id && (!art[3] || art[3] === hier.seite)) vergissLiegengebliebenes(name);
    }
  };
  const ende = [weg.horche(sieh), liegengebliebene.horche(sieh), postfaecher.horche(sieh)];
  sieh();
  return () => ende.forEach((e) => e());
}

/** A contact that was being saved when the program was killed may be refused now. The user hears why, once. */
export function hueteKontakte(): () => void {
  const sieh = async () => {
    for (const [name, { stand, klage }] of await begonnene<Kontaktformular>("formular")) {
      if (name !== "kontakt" || !klage) continue;
      void merke(`formular/${name}`, stand);
      liegengebliebene.setze((alle) => new Map(alle).set(name, stand));
      const grund = new Ablehnung(klage);
      meldeFehler(grund, `„${namen(stand)[0]}“ ist ${nicht(grund)} gespeichert.`);
    }
  };
  void sieh();
  return beiNeuem("hinweise", () => void sieh());
}
