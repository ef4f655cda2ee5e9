// The memory of one conversation's topic, and the one way to change it.

import { useCallback, useRef } from "react";
import { fehlertext, grundVon } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { melde } from "../../teile/Meldungen";
import type { Gedaechtnisstand, Pflegebefehl } from "../../typenAssistent";

/** As many facts fill the first screen; it does not wait for the others. */
const ERSTE = 40;

export interface Gedaechtnis {
  gespraech: number;
  stand: Gedaechtnisstand;
  /** Until then there may be more facts than `stand` holds. */
  vollstaendig: boolean;
  /**
   * Does it, and ends when the page shows what has become of the memory, also after a refusal.
   * Answers why it was refused, or null.
   */
  aendere(tu: () => Promise<unknown>): Promise<string | null>;
}

/** Where the memory has moved on, the page has loaded it anew by the time that this is read. */
function erklaere(fehler: unknown): string {
  return grundVon(fehler) === "veraltet"
    ? "Nicht übernommen: Das Gedächtnis hat sich inzwischen geändert. Hier steht jetzt der neue Stand. Sieh ihn dir an und entscheide dann noch einmal."
    : fehlertext(fehler);
}

export function useGedaechtnis(gespraech: number) {
  const zuerst = useRef<Promise<unknown>>(null);
  const anfang = useLaden(String(gespraech), () => {
    const stand = befehle.agent_gedaechtnis_stand({ gespraech, erste: ERSTE });
    zuerst.current = stand;
    return stand;
  });
  const unterwegs = useRef<Promise<unknown>>(null);
  const geladen = useLaden(String(gespraech), () => {
    const alles = () => befehle.agent_gedaechtnis_stand({ gespraech });
    const stand = zuerst.current!.then(alles, alles);
    unterwegs.current = stand;
    return stand;
  });
  const { neu } = geladen;
  const aendere = useCallback(
    async (tu: () => Promise<unknown>) => {
      const klage = await tu().then(() => null, erklaere);
      neu();
      await unterwegs.current?.catch(() => undefined);
      return klage;
    },
    [neu],
  );
  const vollstaendig = geladen.wert !== undefined;
  return { ...geladen, wert: geladen.wert ?? anfang.wert, vollstaendig, aendere };
}

/** The same for buttons: a refusal is said at the lower edge. */
export async function tue(g: Gedaechtnis, tu: () => Promise<unknown>, gut?: string): Promise<boolean> {
  const klage = await g.aendere(tu);
  if (klage) melde(klage, "fehler");
  else if (gut) melde(gut);
  return klage === null;
}

/** A change that only holds for the memory as it is shown. */
export function pflege({ gespraech, stand }: Gedaechtnis, befehl: Pflegebefehl) {
  return () => befehle.agent_gedaechtnis_pflegen({ gespraech, revision: stand.intelligenz.revision, befehl });
}
