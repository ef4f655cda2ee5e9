import { befehle } from "../befehle";
import { beiNeuem, einzeln } from "../neues";
import { melde } from "./Meldungen";

/** For every window: what is being typed lies in the program only, because its disk takes nothing just now. */
export function warneUngesichert(): void {
  let gesagt: string | null = null;
  let nimmWeg = () => {};
  const schau = einzeln(async () => {
    const warum = await befehle.angefangenes_ungesichert();
    if (warum === gesagt) return;
    gesagt = warum;
    nimmWeg();
    if (warum)
      nimmWeg = melde(
        `${warum}. Was du gerade schreibst, ist deshalb noch nicht gesichert. Lass QXV Vemra offen, bis das behoben ist.`,
        "fehler",
        { bleibt: true },
      );
  });
  beiNeuem("hinweise", schau);
  schau();
}
