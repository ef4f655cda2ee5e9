import { befehle } from "../../befehle";
import { oeffneFenster } from "../../teile/fenster";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Entwurf } from "../../typen";
import { biete, nimmZurueck } from "../../zustand/angebote";
import { istEntfernt } from "../../zustand/postfach";
import { meldeAenderung } from "../../zustand/takte";
import { fassungsname, vermerke } from "../verfassen/bezug";
import { gibFrei } from "../verfassen/dateien";
import { ladePostausgang, postausgang } from "../postausgang/auftraege";
import { briefe, hoereFenster, IM_POSTAUSGANG } from "../verfassen/zwischenstand";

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

const schluessel = (token: string) => `brief/${token}`;

/** A window that was only just asked for hasn't come up yet. */
const OEFFNUNGSZEIT = 60_000;

async function bieteAn(entwurf: Entwurf, token: string): Promise<void> {
  const ablage = entwurf.gespeichert?.konto;
  // Its draft went with the mailbox.
  if (ablage && istEntfernt(ablage)) entwurf = { ...entwurf, gespeichert: undefined, beruehrt: true };
  if (!entwurf.beruehrt && (entwurf.gespeichert || !token.startsWith("mcp-"))) {
    if (Date.now() - (entwurf.seit ?? 0) > OEFFNUNGSZEIT) {
      void briefe.sichere(token, null);
      if (entwurf.gespeichert) gibFrei(entwurf.anlagen, entwurf.html);
    } else briefe.lass(token);
    return;
  }
  // The program may have taken it, and been killed before its window could forget it.
  const stand = (marke: string) => befehle.auftrag_stand({ marke }).catch(() => null);
  const gesendet = (await stand(token))?.gesendet;
  const gespeichert = gesendet ? null : await stand(fassungsname(token, entwurf));
  if (gespeichert?.vorhanden && entwurf.weiter) {
    entwurf = { ...entwurf, gespeichert: { id: gespeichert.kennung, konto: entwurf.konto, fassung: "" } };
    await briefe.sichere(token, entwurf);
  } else if (gesendet || gespeichert?.vorhanden) {
    if (gesendet) await vermerke(entwurf, token, "senden");
    await briefe.sichere(token, null);
    return meldeAenderung();
  }
  const titel = entwurf.betreff || "(ohne Betreff)";
  biete({
    schluessel: schluessel(token),
    text: `Nicht gesendeter Entwurf: ${titel}`,
    weiter: () => oeffneFenster("verfassen", titel, { token }).catch((e: unknown) => meldeFehler(e)),
    verwirf: async () => {
      nimmZurueck(schluessel(token));
      await briefe.sichere(token, null);
      gibFrei(entwurf.anlagen, entwurf.html);
    },
  });
}

/** Offers the letters whose window was closed before they were sent. */
export function hueteEntwuerfe(): () => void {
  const ende = [
    briefe.uebernimm(
      (entwurf, token) => void bieteAn(entwurf, token),
      (token) => nimmZurueck(schluessel(token)),
    ),
    hoereFenster((text) => void (text === IM_POSTAUSGANG ? begleite() : melde(text))),
  ];
  return () => ende.forEach((e) => e());
}
