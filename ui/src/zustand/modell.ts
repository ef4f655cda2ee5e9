import { befehle } from "../befehle";
import { speicher } from "../grund/speicher";

/** Whether a language model is set up. Without one, nothing that needs it is shown. */
export const hatModell = speicher(false);

/** Asks again; another window may have set one up. */
export function pruefeModell(): void {
  befehle.has_model().then(hatModell.setze, () => undefined);
}
