import { fehlertext } from "../../aufruf";
import { oeffneFenster } from "../../grund/fenster";
import { melde } from "../../teile/Meldungen";
import { hebeHinweisAuf, hinweisAus, hinweise } from "../../zustand/hinweise";
import { gibFrei } from "../verfassen/dateien";
import { findeVerwaiste, vergissStand } from "../verfassen/zwischenstand";

const QUELLE = "entwurf:";

/** Offers the texts whose window was closed before they were sent. */
export function hueteEntwuerfe(): () => void {
  return findeVerwaiste(
    (verwaist) => {
      for (const { quelle } of hinweise.lies()) {
        if (quelle.startsWith(QUELLE) && !verwaist.some((v) => QUELLE + v.token === quelle))
          hebeHinweisAuf(quelle);
      }
      for (const { token, entwurf } of verwaist) {
        const titel = entwurf.betreff || "(ohne Betreff)";
        hinweisAus(
          QUELLE + token,
          `Nicht gesendeter Entwurf: ${titel}`,
          {
            text: "Weiterschreiben",
            tu: async () => {
              try {
                await oeffneFenster("verfassen", titel, { token });
                hebeHinweisAuf(QUELLE + token);
              } catch (e) {
                melde(fehlertext(e), "fehler");
              }
            },
          },
          {
            text: "Verwerfen",
            tu: () => {
              vergissStand(token);
              gibFrei(entwurf.anlagen);
              hebeHinweisAuf(QUELLE + token);
            },
          },
        );
      }
    },
    (text) => melde(text),
  );
}
