import type { ReactNode } from "react";
import { Auffang } from "./Auffang";
import { Fragen } from "./Dialog";
import { Fokuskreis } from "./Fokuskreis";
import { Meldungen } from "./Meldungen";
import { Menue } from "./Menue";

/** What every window has around its view: questions, menus and messages. */
export function Buehne({ children }: { children: ReactNode }) {
  return (
    <Fokuskreis>
      <Auffang>{children}</Auffang>
      <Menue />
      <Fragen />
      <Meldungen />
    </Fokuskreis>
  );
}
