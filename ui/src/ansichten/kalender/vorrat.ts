import { postfaecher } from "../../zustand/postfach";
import { bereich, blick } from "./blick";
import { ladeFarben } from "./farben";
import { ladeTage } from "./termine";

/** Reads what the calendar shows first, as soon as it is known whose that is. */
export function ladeVoraus(): void {
  const lade = () => {
    if (!postfaecher.lies().konten) return;
    ende();
    void ladeTage(...bereich(blick.lies()));
    void ladeFarben().catch(() => undefined);
  };
  const ende = postfaecher.horche(lade);
  lade();
}
