// What is being put into a text. It stands by itself: the main window knows of it before it has read the editor.

import { meldeFehler } from "../Meldungen";

const unterwegs = new Set<Promise<boolean>>();

/** Something is on its way into the text. */
export const wirdEingefuegt = () => unterwegs.size > 0;

/** Whoever takes the text has to wait for what was put into it before. False when some of that doesn't come. */
export async function allesEingefuegt(): Promise<boolean> {
  let alles = true;
  while (unterwegs.size) alles = (await Promise.all(unterwegs)).every(Boolean) && alles;
  return alles;
}

/** Whoever saves or sends the text waits for this, too. */
export function warteAuf(was: Promise<boolean>, danach?: () => void): void {
  const bald = was
    .catch((e: unknown) => {
      meldeFehler(e);
      return false;
    })
    .finally(() => {
      unterwegs.delete(bald);
      danach?.();
    });
  unterwegs.add(bald);
}
