import type { Aktionen } from "../../teile/aktionen";
import type { Termin } from "../../typen";
import { ARTEN, blaettere, blick, gehe, geheZu } from "./blick";
import { bearbeite, neuerTermin, ueblicheZeit } from "./editor";
import { heute } from "./tage";
import { loesche } from "./taten";

/** On the day that the calendar shows. */
export function neuerTerminHier(): void {
  const { tag } = blick.lies();
  neuerTermin(ueblicheZeit(tag === heute() ? undefined : tag)); // today is shown without being chosen
}

export const KALENDERAKTIONEN: Aktionen<null> = [
  { name: "heute", text: "Heute", symbol: "calendar-check", taste: "H", tu: () => geheZu(heute()) },
  { name: "zurueck", text: "Zurück", symbol: "caret-left", taste: "Bild auf", tu: () => blaettere(-1) },
  { name: "weiter", text: "Weiter", symbol: "caret-right", taste: "Bild ab", tu: () => blaettere(1) },
  ...ARTEN.map(([art, text]) => ({
    name: art,
    text,
    symbol: "calendar-blank",
    taste: text[0]!,
    tu: () => gehe({ art }),
  })),
];

export const TERMINAKTIONEN: Aktionen<Termin> = [
  { name: "bearbeiten", text: "Bearbeiten", symbol: "pencil-simple", taste: "F2", tu: bearbeite },
  { name: "loeschen", text: "Löschen", symbol: "trash", taste: "Entf", gefahr: true, tu: loesche },
];
