// Putting folders in order, with the mouse and through the menu.

import type { DragEvent } from "react";
import type { Menueeintrag } from "../../teile/Menue";

/** Where something would go that is dragged over a folder; "nicht" is refused. */
export type Ablageziel = "hinein" | "davor" | "dahinter" | "nicht" | null;

export type Umstellen = (was: string, ziel: string, dahinter: boolean) => void;

/** Before the row under the pointer, or behind it. */
export function haelfte(e: DragEvent): "davor" | "dahinter" {
  const r = e.currentTarget.getBoundingClientRect();
  return e.clientY < r.top + r.height / 2 ? "davor" : "dahinter";
}

export function umstellmenue(reihe: readonly string[], id: string, stelleUm: Umstellen): Menueeintrag[] {
  const platz = reihe.indexOf(id);
  const [davor, danach] = [reihe[platz - 1], reihe[platz + 1]];
  return [
    { text: "Nach oben", symbol: "arrow-up", aus: !davor, tu: () => davor && stelleUm(id, davor, false) },
    {
      text: "Nach unten",
      symbol: "arrow-down",
      aus: !danach,
      tu: () => danach && stelleUm(id, danach, true),
    },
  ];
}
