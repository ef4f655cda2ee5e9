import type { ReactNode } from "react";
import { Fragen } from "./Dialog";
import { Meldungen } from "./Meldungen";
import { Menue } from "./Menue";

/** What every window has around its view: questions, menus and messages. */
export function Buehne({ children }: { children: ReactNode }) {
  return (
    <>
      {children}
      <Menue />
      <Fragen />
      <Meldungen />
    </>
  );
}
