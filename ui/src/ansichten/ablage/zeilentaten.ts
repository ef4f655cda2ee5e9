import type { DragEvent, KeyboardEvent, MouseEvent } from "react";
import { menueAus, tasteAus, type Aktionen } from "../../teile/aktionen";
import { zeigeMenue } from "../../teile/Menue";
import { ziehe } from "../baum/ziehen";
import { schluessel } from "./aenderungen";
import type { Eintrag } from "./fach";
import { ablagemenue, type Fachart } from "./faecher";

/** What keys, the menu and dragging do with a row of a `Liste`. `name` is what follows the pointer. */
export function zeilentaten<E extends Eintrag>(
  art: Fachart<E>,
  aktionen: Aktionen<E>,
  name: (eintrag: E) => string,
) {
  return {
    onTaste: (e: KeyboardEvent, eintrag: E) => void tasteAus(e, aktionen, eintrag),
    onMenue: (e: MouseEvent | KeyboardEvent, eintrag: E) =>
      zeigeMenue(e, [...menueAus(aktionen, eintrag), ...ablagemenue(art, eintrag)]),
    onZiehen: (e: DragEvent, eintrag: E) =>
      ziehe(e, { art: "eintrag", bestand: art.bestand, kennung: schluessel(eintrag) }, name(eintrag)),
  };
}
