import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { oeffneFenster } from "../../grund/fenster";
import { frage } from "../../teile/Dialog";
import { melde } from "../../teile/Meldungen";
import { hebeHinweisAuf, hinweisAus, hinweise } from "../../zustand/hinweise";
import { meldeAenderung } from "../../zustand/takte";
import { vermerkeNach } from "../verfassen/bezug";
import { gibFrei } from "../verfassen/dateien";
import { ladePostausgang, postausgang } from "../postausgang/auftraege";
import { findeVerwaiste, IM_POSTAUSGANG, vergissStand } from "../verfassen/zwischenstand";

const QUELLE = "entwurf:";

/** Says where the message is, for as long as that is so. */
async function begleite(): Promise<void> {
  await ladePostausgang();
  const wartet = () => Boolean(postausgang.lies().auftraege?.length);
  if (!wartet()) return void melde("Die Nachricht ist unterwegs.");
  const nimmWeg = melde(IM_POSTAUSGANG);
  const ende = postausgang.horche(() => {
    if (wartet()) return;
    ende();
    nimmWeg();
  });
}

/** The program may have taken it, and been killed before its window could forget it. */
const uebergeben = (token: string) => befehle.auftrag_stand({ marke: token }).catch(() => null);

/** Offers the texts whose window was closed before they were sent. */
export function hueteEntwuerfe(): () => void {
  let zuletzt: object;
  return findeVerwaiste(
    async (verwaist) => {
      zuletzt = verwaist;
      for (const { quelle } of hinweise.lies()) {
        if (quelle.startsWith(QUELLE) && !verwaist.some((v) => QUELLE + v.token === quelle))
          hebeHinweisAuf(quelle);
      }
      const auftraege = await Promise.all(verwaist.map((v) => uebergeben(v.token)));
      if (zuletzt !== verwaist) return;
      for (const [i, { token, entwurf }] of verwaist.entries()) {
        if (auftraege[i]?.vorhanden) {
          void (auftraege[i].gesendet ? vermerkeNach(entwurf) : Promise.resolve())
            .catch(() => undefined)
            .then(() => {
              vergissStand(token);
              meldeAenderung();
            });
          continue;
        }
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
            tu: async () => {
              const antwort = await frage({
                titel: "Entwurf verwerfen?",
                text: `„${titel}“ ist noch nicht gesendet und danach nicht mehr da.`,
                ja: "Entwurf verwerfen",
                gefahr: true,
              });
              if (antwort !== "ja") return;
              vergissStand(token);
              gibFrei(entwurf.anlagen);
              hebeHinweisAuf(QUELLE + token);
            },
          },
        );
      }
    },
    (text) => void (text === IM_POSTAUSGANG ? begleite() : melde(text)),
  );
}
