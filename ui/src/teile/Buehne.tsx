import type { ReactNode } from "react";
import { useTasten, type Aktionen } from "./aktionen";
import { Auffang } from "./Auffang";
import { Fragen } from "./Dialog";
import { Fokuskreis } from "./Fokuskreis";
import { Meldungen } from "./Meldungen";
import { Menue } from "./Menue";
import { nimmLetztesZurueck } from "./zurueck";

const AKTIONEN: Aktionen<null> = [
  {
    name: "rueckgaengig",
    text: "Rückgängig",
    symbol: "arrow-u-up-left",
    taste: "Strg+Z",
    tu: nimmLetztesZurueck,
  },
];

/** What every window has around its view: questions, menus and messages. */
export function Buehne({ children }: { children: ReactNode }) {
  useTasten(AKTIONEN, null);
  return (
    <Fokuskreis>
      <Auffang>{children}</Auffang>
      <Menue />
      <Fragen />
      <Meldungen />
    </Fokuskreis>
  );
}
