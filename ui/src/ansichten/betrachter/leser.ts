// Runs beside the window.

import { entpackt } from "../../grund/gepackt";
import type { Dokumentansicht } from "../../typenDienste";
import type { Meldung } from "./lesen";
import { alsAnsicht, listen, portionen } from "./zerlegen";

const melde = (was: Meldung) => postMessage(was);

addEventListener("message", async ({ data }: MessageEvent<ArrayBuffer>) => {
  try {
    const ansicht = alsAnsicht((await entpackt(new Blob([data])).json()) as Dokumentansicht);
    const lange = listen(ansicht).map((liste) => liste.splice(0));
    melde({ ansicht });
    lange.forEach((alle, liste) => portionen(alle).forEach((teil) => melde({ liste, teil })));
    melde("fertig");
  } catch {
    melde("gescheitert");
  }
});
