import type { Termin } from "../../typen";
import type { Zeiten } from "./eingabe";
import type { Tag } from "./tage";
import type { Blockeigenschaften } from "./Terminblock";
import type { Vorschau } from "./ziehen";

/** What the calendar shows as weeks or as a month. */
export interface Rastereigenschaften {
  tage: readonly Tag[];
  /** Those of them that were never fetched: they are not free. */
  unbekannt: readonly Tag[];
  termine: readonly Termin[];
  geladen: boolean;
  jetzt: number;
  block: (t: Termin) => Omit<Blockeigenschaften, "onZiehe">;
  /** What the form or the keyboard is about to do. */
  entwurf: Vorschau | null;
  onNeu: (zeiten: Zeiten) => void;
  onVerschoben: (t: Termin, zeiten: Zeiten) => void;
}
