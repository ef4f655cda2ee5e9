import { Ablehnung, grundVon, nicht } from "../../aufruf";
import { befehle } from "../../befehle";
import { imHauptfenster } from "../../grund/hauptfenster";
import { uhrzeit } from "../../grund/zeit";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { bleibendesKonto, istWeg, kenneKonten, postfaecher } from "../../zustand/postfach";
import { weg } from "../../zustand/weg";
import { adresseVon } from "../verfassen/empfaenger";
import { angefangene, editor, type Editorstand } from "./formular";
import { bereich, blick } from "./blick";
import type { Eingabe } from "./eingabe";
import { ausgeblendet, blende } from "./sichtbar";
import { heute, tagtext, tageVon, type Tag } from "./tage";
import { aendereTermin, legeAn, nimmtVerlustInKauf } from "./taten";
import { ausRegel, tageDerSerie } from "./wiederholung";

/** Where the calendar shows it: the next day of a series, which may begin on a day that isn't one of its own. */
function tageIm(e: Eingabe): { naechster: Tag; zuSehen: boolean } {
  const [von, bis] = bereich(blick.lies());
  const [erster, letzter] = tageVon(e);
  const regel = e.regel ? ausRegel(e.regel) : null;
  if (!regel) return { naechster: erster, zuSehen: erster <= bis && letzter >= von };
  const ab = Math.max(erster, heute());
  return {
    naechster: tageDerSerie(regel, erster, ab, ab + 366)[0] ?? erster,
    zuSehen: tageDerSerie(regel, erster, von, bis).length > 0,
  };
}

/** Whoever has chosen a day or a calendar that isn't shown would wonder whether the appointment is there. */
function sageWann(e: Eingabe): void {
  const { naechster, zuSehen } = tageIm(e);
  const verborgen = ausgeblendet.lies().includes(e.konto);
  if (zuSehen && !verborgen && imHauptfenster() && weg.lies().id === "kalender") return;
  const jahr = Math.abs(naechster - heute()) > 300 ? ({ year: "numeric" } as const) : {};
  const tag = tagtext(naechster, { weekday: "long", day: "numeric", month: "long", ...jahr });
  const wann = `„${e.titel}“ steht am ${tag}${e.ganztaegig ? "" : `, um ${uhrzeit(e.beginnMs)}`}`;
  if (!verborgen) return void melde(`${wann} im Kalender.`);
  const name = postfaecher.lies().konten?.find((k) => k.adresse === e.konto)?.name || e.konto;
  melde(`${wann} im Kalender „${name}“, der ausgeblendet ist.`, "gut", {
    tat: { text: "Einblenden", tu: () => blende(e.konto, true) },
    dauerMs: 10_000,
  });
}

/** For what another device has deleted meanwhile. Nobody is invited to it a second time unasked. */
const alsNeuer = ({ eingabe }: Editorstand): Editorstand => ({
  alt: null,
  ganz: false,
  eingabe: { ...eingabe, teilnehmer: [] },
});

/** What was typed, on the appointment as it is now: a time that nobody has touched here may be another one by then. */
async function oeffneWieder(stand: Editorstand): Promise<void> {
  const { alt, eingabe } = stand;
  const jetzt = alt && (await befehle.termin_holen({ id: alt.id, konto: alt.konto }).catch(() => null));
  if (!jetzt) return editor.setze(stand);
  const { beginnMs, endeMs, ganztaegig, wiederholung } = jetzt;
  const wann = { beginnMs, endeMs, ganztaegig };
  const unberuehrt =
    eingabe.beginnMs === alt.beginnMs && eingabe.endeMs === alt.endeMs && eingabe.regel === alt.wiederholung;
  editor.setze({
    ...stand,
    alt: { ...alt, ...wann, wiederholung },
    eingabe: unberuehrt ? { ...eingabe, ...wann, regel: wiederholung } : eingabe,
  });
}

/** Saves what the form held. Its words are kept until the provider has them; when it refuses, they come back. */
export async function speichere(stand: Editorstand): Promise<void> {
  const { alt, ganz, eingabe } = stand;
  const { nummer, titel } = eingabe;
  await angefangene.sichere(nummer, stand);
  try {
    if (alt && ganz && !(await nimmtVerlustInKauf(alt, eingabe)))
      return editor.setze({ ...stand, ungesichert: true });
    let wo = eingabe;
    if (alt) await aendereTermin(alt, eingabe, ganz);
    else {
      await kenneKonten();
      wo = { ...eingabe, konto: bleibendesKonto(eingabe.konto) };
      // Nobody is invited by somebody else than the user has chosen.
      if (wo.konto !== eingabe.konto && eingabe.konto && eingabe.teilnehmer.length)
        throw new Ablehnung(`${eingabe.konto} ist hier nicht mehr verbunden.`);
      await legeAn({ ...wo, teilnehmer: eingabe.teilnehmer.map(adresseVon) });
    }
    if (wo.konto !== eingabe.konto && eingabe.konto)
      melde(`${eingabe.konto} ist hier nicht mehr verbunden. „${titel}“ steht im Kalender von ${wo.konto}.`);
    // Of a rhythm that only the provider knows, nobody can say here where its next day is.
    if (!ganz || ausRegel(wo.regel ?? "")) sageWann(wo);
  } catch (grund) {
    const verschwunden = alt !== null && istWeg(grund, alt.konto);
    const offen = { ...(verschwunden ? alsNeuer(stand) : stand), ungesichert: true };
    void angefangene.sichere(nummer, offen);
    meldeFehler(grund, `„${titel}“ ist ${nicht(grund)} gespeichert.`, {
      tat: {
        text: verschwunden ? "Neu anlegen" : "Bearbeiten",
        // What the server has refused for a while can be saved as it is.
        tu: () => void (grundVon(grund) === "sonst" ? oeffneWieder(offen) : editor.setze(offen)),
      },
    });
  }
}
