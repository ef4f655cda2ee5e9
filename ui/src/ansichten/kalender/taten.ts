// What can be done with an appointment. Everything shows at once; a refusal takes it back and says why.

import { nicht } from "../../aufruf";
import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { aufzaehlung, mehrzahl } from "../../grund/text";
import { frage } from "../../teile/Dialog";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { bieteRueckweg } from "../../teile/zurueck";
import type { Termin } from "../../typen";
import { fuer, schluessel } from "../ablage/aenderungen";
import { heute, minuteVon, spanne, tagVon, tageVon, verschoben, zeitraum, type Tag } from "./tage";
import { neueKennung, type Eingabe, type Zeiten } from "./eingabe";
import { angefangene, gemacht } from "./formular";
import { aendere, kalender } from "./termine";
import { ausRegel, tageDerSerie } from "./wiederholung";

/** In the ids of dates that the provider has not named yet. */
const VORLAEUFIG = " am ";
const TAGE_VORAUS = 366;

type Umfang = "termin" | "serie";

/** Whether others get mail about it. Some came into the calendar with guests, but without who has invited them. */
export const hoerenAndere = ({ entfaellt, zusage, teilnehmer }: Termin): boolean =>
  !entfaellt && teilnehmer.length > 0 && (!zusage || zusage === "organisator");

/** What others hear of it. Only who has invited them can tell them something. */
export function folgen(t: Termin, was: "die Änderung" | "eine Absage"): string {
  if (t.entfaellt || !(t.zusage || t.teilnehmer.length)) return "";
  if (t.zusage === "organisator") return t.teilnehmer.length ? `Die anderen bekommen ${was} per E-Mail.` : "";
  if (!t.zusage) return `Die anderen bekommen ${was} nur, wenn du sie eingeladen hast.`;
  const wer = `Eingeladen hat ${t.organisator ?? "jemand anders"}`;
  return was === "die Änderung"
    ? `${wer}. Was du änderst, gilt nur in deinem Kalender.`
    : `${wer} und bekommt davon keine Absage.`;
}

/** What others may have changed since. */
function blick({ titel, beginnMs, endeMs, ganztaegig, ort }: Termin) {
  return { titel, beginnMs, endeMs, ganztaegig, ort };
}

/** Asks which dates of a series are meant, and before others hear of something. Null: nothing at all. */
async function frageUmfang(
  t: Termin,
  verb: string,
  { text = "", immer = false, gefahr = false, sendet = false, nurTermin = false } = {},
): Promise<Umfang | null> {
  if (t.id.includes(VORLAEUFIG)) {
    melde("Diese Serie wird gerade erst angelegt.");
    return null;
  }
  if (t.serienMaster && !nurTermin) {
    const antwort = await frage({
      titel: `„${t.titel}“ ${verb}?`,
      text: `Der Termin gehört zu einer Serie. ${text}`.trim(),
      ja: `Nur diesen Termin ${verb}`,
      sonst: `Ganze Serie ${verb}`,
      gefahr,
      sendet,
    });
    return antwort === "ja" ? "termin" : antwort === "sonst" ? "serie" : null;
  }
  const umfang = t.wiederholung ? "serie" : "termin";
  if (!text && !immer) return umfang;
  const ja = verb[0]!.toUpperCase() + verb.slice(1);
  const antwort = await frage({ titel: `„${t.titel}“ ${verb}?`, text, ja, gefahr, sendet });
  return antwort === "ja" ? umfang : null;
}

/** The appointment that stands for the whole series. */
async function holeSerie(t: Termin): Promise<Termin | null> {
  const serie = await befehle.termin_holen({ id: t.serienMaster ?? t.id, konto: t.konto });
  if (!serie) melde("Die Serie gibt es beim Anbieter nicht mehr.", "fehler");
  return serie;
}

/** Where a moment goes that moves as another one was moved, on the wall clock. */
function mit(ms: number, von: number, nach: number): [tag: Tag, minute: number] {
  return [tagVon(ms) + tagVon(nach) - tagVon(von), minuteVon(ms) + minuteVon(nach) - minuteVon(von)];
}

/** The times of another date of the same series after `t` went to `neu`. */
function mitgewandert(anderer: Zeiten, t: Zeiten, neu: Zeiten): Zeiten {
  if (t.ganztaegig)
    return {
      ganztaegig: true,
      beginnMs: anderer.beginnMs + neu.beginnMs - t.beginnMs,
      endeMs: anderer.endeMs + neu.endeMs - t.endeMs,
    };
  return {
    ganztaegig: false,
    ...spanne(
      ...mit(anderer.beginnMs, t.beginnMs, neu.beginnMs),
      ...mit(anderer.endeMs, t.endeMs, neu.endeMs),
    ),
  };
}

/** Whether it is this appointment, or a date of the same series. */
function gehoertZu(t: Termin, { konto, id, serienMaster }: Termin): boolean {
  const serie = schluessel({ konto, id: serienMaster ?? id });
  return [t.id, t.serienMaster].some((k) => k !== null && schluessel({ konto: t.konto, id: k }) === serie);
}

/** Every known date of the series of `t`, with what becomes of it. Safe to apply to the changed ones, too. */
function fuerSerie(t: Termin, wie: (teil: Termin) => Termin): (teil: Termin) => Termin {
  const ziele = new Map<string, Termin>();
  for (const block of kalender.lies().bloecke.values())
    for (const teil of block) if (gehoertZu(teil, t)) ziele.set(schluessel(teil), wie(teil));
  return (teil) => ziele.get(schluessel(teil)) ?? teil;
}

async function versuche(t: Termin, verb: "ändern" | "löschen", tu: Promise<unknown>): Promise<boolean> {
  try {
    await tu;
    return true;
  } catch (e) {
    meldeFehler(e, `„${t.titel}“ ließ sich ${nicht(e)} ${verb}.`);
    return false;
  }
}

function verschiebeSerie(t: Termin, nach: Zeiten): Promise<void> {
  const { konto, beginnMs, endeMs, ganztaegig } = t;
  const id = t.serienMaster ?? t.id;
  return aendere(
    { konto, id, serie: true },
    { wirkt: fuerSerie(t, (teil) => ({ ...teil, ...mitgewandert(teil, t, nach) })) },
    befehle.serie_verschieben({
      id,
      von: { beginnMs, endeMs, ganztaegig },
      nach,
      termin: t.id,
      nummer: crypto.randomUUID(),
      konto,
    }),
  );
}

/** Where an appointment would go, while the user is asked about it. */
export const wohin = speicher<(Zeiten & { termin: Termin }) | null>(null);

interface Zug {
  termin: Termin;
  neu: Zeiten;
  umfang: Umfang;
  /** When it was made, or became the last one again. */
  um: number;
  /** The one before, when the two followed on each other. */
  davor: Zug | undefined;
  nimmWeg?: () => void;
}

const FRIST = 10_000;
const eben = (zug: Zug | undefined) => (zug && Date.now() - zug.um < FRIST ? zug : undefined);

/** The last move of each appointment. Only that one has a message; Strg+Z goes on to those before. */
const zuege = new Map<string, Zug>();

function vergiss(zug: Zug): void {
  zug.nimmWeg?.();
  const ort = schluessel(zug.termin);
  if (zuege.get(ort) === zug) zuege.delete(ort); // it may have been moved on meanwhile
}

function nimmZurueck(zug: Zug): void {
  const { termin, neu, umfang, davor } = zug;
  vergiss(zug);
  void setzeUm({ ...termin, ...neu }, termin, umfang);
  if (!davor) return;
  davor.um = Date.now();
  zuege.set(schluessel(termin), davor);
  bieteRueckweg(
    () => perTasteZurueck(davor),
    () => eben(zuege.get(schluessel(termin))) === davor,
  );
}

/** Strg+Z may be meant for something else, and others would get mail. */
async function perTasteZurueck(zug: Zug): Promise<void> {
  const { termin } = zug;
  const titel = `„${termin.titel}“ zurück verschieben?`;
  const text = folgen(termin, "die Änderung");
  if (hoerenAndere(termin) && (await frage({ titel, text, ja: "Verschieben", sendet: true })) !== "ja")
    return;
  nimmZurueck(zug);
}

/** Whether the user does without what a series can't take along. */
async function verzichtet(
  titel: string,
  verb: string,
  { termine, dateien }: Awaited<ReturnType<typeof befehle.serie_verluste>>,
): Promise<boolean> {
  const nenne = (verloren: typeof termine) => {
    const genannt = verloren.slice(0, 5).map((t) => `„${t.titel}“ am ${zeitraum(t)}`);
    if (verloren.length > 5) genannt.push(mehrzahl(verloren.length - 5, "weiterer", "weitere"));
    return aufzaehlung(genannt);
  };
  const text = [
    termine.length && `Danach gibt es Termine nicht mehr, an denen etwas geändert war: ${nenne(termine)}.`,
    dateien.length && `Dateien, die nur an einem der Termine hängen, gehen verloren: ${nenne(dateien)}.`,
  ].filter(Boolean);
  if (!text.length) return true;
  const antwort = await frage({
    titel: `„${titel}“ ${verb}?`,
    text: text.join(" "),
    ja: `Serie ${verb}`,
    gefahr: true,
  });
  return antwort === "ja";
}

async function laesstSichZiehen(t: Termin, neu: Zeiten): Promise<boolean> {
  const { id, titel, ort, konto } = t;
  try {
    const verluste = await befehle.serie_verluste({ id, titel, ...neu, ort, vorher: blick(t), konto });
    return await verzichtet(titel, "verschieben", verluste);
  } catch (e) {
    meldeFehler(e, `„${titel}“ ließ sich ${nicht(e)} ändern.`);
    return false;
  }
}

/** After dragging, or with the keyboard. */
export async function verschiebe(t: Termin, { beginnMs, endeMs, ganztaegig }: Zeiten): Promise<void> {
  const neu = { beginnMs, endeMs, ganztaegig };
  if (beginnMs === t.beginnMs && endeMs === t.endeMs && ganztaegig === t.ganztaegig) return;
  wohin.setze({ ...neu, termin: t });
  const umfang = await frageUmfang(t, "verschieben", {
    text: folgen(t, "die Änderung"),
    sendet: hoerenAndere(t),
    // A series keeps its kind: only single dates change between the hours and the whole day.
    nurTermin: ganztaegig !== t.ganztaegig,
  });
  const gilt = umfang && (umfang === "termin" || (await laesstSichZiehen(t, neu)));
  wohin.setze(null);
  if (!gilt) return;
  const bisher = zuege.get(schluessel(t));
  bisher?.nimmWeg?.();
  const zug: Zug = { termin: t, neu, umfang, um: Date.now(), davor: eben(bisher) };
  zuege.set(schluessel(t), zug);
  // A date that had been moved by itself stays behind its series.
  const wasIst =
    umfang === "serie"
      ? `Die Serie „${t.titel}“ ist verschoben.`
      : `„${t.titel}“ ist verschoben auf ${zeitraum(neu)}.`;
  zug.nimmWeg = melde(wasIst, "gut", {
    zurueck: () => void perTasteZurueck(zug),
    tat: { text: "Rückgängig", tu: () => nimmZurueck(zug) },
    dauerMs: FRIST,
  });
  if (!(await setzeUm(t, neu, umfang))) vergiss(zug);
}

/** Without a question. */
function setzeUm(t: Termin, { beginnMs, endeMs, ganztaegig }: Zeiten, umfang: Umfang): Promise<boolean> {
  const neu = { beginnMs, endeMs, ganztaegig };
  if (umfang === "serie") return versuche(t, "ändern", verschiebeSerie(t, neu));
  return versuche(
    t,
    "ändern",
    aendere(
      { ...t, serie: false },
      { wirkt: fuer<Termin>(t, neu) },
      befehle.termin_speichern({
        id: t.id,
        titel: t.titel,
        ...neu,
        ort: t.ort,
        vorher: blick(t),
        konto: t.konto,
      }),
    ),
  );
}

/** True when it is gone. */
export async function loesche(t: Termin): Promise<boolean> {
  const umfang = await frageUmfang(t, "löschen", {
    text: folgen(t, "eine Absage"),
    immer: !t.entfaellt,
    gefahr: true,
  });
  if (!umfang) return false;
  const ganz = umfang === "serie";
  const id = ganz ? (t.serienMaster ?? t.id) : t.id;
  for (const z of [...zuege.values()])
    if (ganz ? gehoertZu(z.termin, t) : schluessel(z.termin) === schluessel(t)) vergiss(z);
  void versuche(
    t,
    "löschen",
    aendere(
      { konto: t.konto, id, serie: ganz },
      { wirkt: ganz ? (a) => (gehoertZu(a, t) ? null : a) : fuer<Termin>(t, null) },
      befehle.termin_entfernen({ id, beginnMs: t.beginnMs, konto: t.konto }),
    ),
  );
  return true;
}

/** The dates of a series, until the next sync brings them from the provider. */
function vorschau(serie: Termin): Termin[] {
  const regel = serie.wiederholung ? ausRegel(serie.wiederholung) : null;
  if (!regel) return [serie];
  const [erster] = tageVon(serie);
  return tageDerSerie(regel, erster, erster, heute() + TAGE_VORAUS).map((tag) => ({
    ...verschoben(serie, tag - erster, 0),
    id: `${serie.id}${VORLAEUFIG}${tag}`,
    serienMaster: serie.id,
    wiederholung: null,
  }));
}

/** Once the provider has it, nothing typed is left to lose. The lists may take seconds longer. */
async function ohneBlatt(nummer: string, getan: Promise<string>): Promise<string> {
  const id = await getan;
  await angefangene.sichere(nummer, null);
  return id;
}

export async function legeAn(e: Eingabe): Promise<void> {
  const { regel, nummer, formular = nummer, ...rest } = e;
  const id = neueKennung(formular);
  const termin: Termin = {
    ...rest,
    id,
    teilnehmer: [...e.teilnehmer],
    organisator: null,
    serie: regel !== null,
    serienMaster: null,
    wiederholung: regel,
    zusage: e.teilnehmer.length ? "organisator" : null,
    entfaellt: false,
  };
  const gespeichert = aendere(
    { konto: e.konto, id, serie: regel !== null },
    // It stands in for what the program has of it already, until all of that is here.
    { wirkt: (t) => (gehoertZu(t, termin) ? null : t), neu: vorschau(termin) },
    ohneBlatt(
      nummer,
      befehle.termin_speichern({
        ...rest,
        id: null,
        ort: e.ort.trim() || null,
        nachricht: e.nachricht.trim() ? e.nachricht : null,
        teilnehmer: termin.teilnehmer,
        serie: regel,
        formular,
      }),
    ),
  );
  gemacht.setze(termin);
  await gespeichert;
}

/** What the program is told of a form. */
function serienform(alt: Termin, e: Eingabe) {
  return {
    id: alt.id,
    titel: e.titel,
    ort: e.ort.trim() || null,
    beginnMs: e.beginnMs,
    endeMs: e.endeMs,
    ganztaegig: e.ganztaegig,
    serie: e.regel,
    konto: alt.konto,
  };
}

/** Whether the user does without the changed dates for which the new rule has no place. */
export async function nimmtVerlustInKauf(alt: Termin, e: Eingabe): Promise<boolean> {
  const gleicheZeiten =
    alt.wiederholung === e.regel && alt.beginnMs === e.beginnMs && alt.endeMs === e.endeMs;
  if (!alt.wiederholung || gleicheZeiten) return true;
  return verzichtet(alt.titel, "ändern", await befehle.serie_verluste(serienform(alt, e)));
}

/** `alt` as it was opened: what the user left alone is not sent. `ganz`: it stands for a series. */
export async function aendereTermin(alt: Termin, e: Eingabe, ganz: boolean): Promise<void> {
  const zeiten = { beginnMs: e.beginnMs, endeMs: e.endeMs, ganztaegig: e.ganztaegig };
  const inhalt = { titel: e.titel, ort: e.ort.trim() || null };
  const neueRegel = e.regel !== alt.wiederholung;
  // What is over stays as it was: a later beginning holds from then on.
  const abDann = ganz && tageVon(e)[0] > tageVon(alt)[0] && alt.beginnMs < Date.now();
  const wirkung =
    neueRegel || abDann
      ? {
          wirkt: (t: Termin) => (gehoertZu(t, alt) && !(abDann && t.beginnMs < e.beginnMs) ? null : t),
          neu: vorschau({ ...alt, ...inhalt, ...zeiten, serie: true, wiederholung: e.regel }),
        }
      : {
          wirkt: ganz
            ? fuerSerie(alt, (teil) => ({ ...teil, ...inhalt, ...mitgewandert(teil, alt, zeiten) }))
            : fuer<Termin>(alt, { ...inhalt, ...zeiten, nachricht: e.nachricht }),
        };
  await aendere(
    { konto: alt.konto, id: alt.id, serie: ganz || e.regel !== null },
    wirkung,
    ohneBlatt(
      e.nummer,
      befehle.termin_speichern({
        id: alt.id,
        ...inhalt,
        ...zeiten,
        nachricht: e.nachricht === (alt.nachricht ?? "") ? null : e.nachricht,
        // Days of the month follow the beginning only when the rule comes along.
        serie: neueRegel || tageVon(e)[0] !== tageVon(alt)[0] ? e.regel : null,
        vorher: { ...blick(alt), nachricht: alt.nachricht, serie: alt.wiederholung },
        konto: alt.konto,
        formular: e.nummer,
        terminMs: e.terminMs ?? null,
      }),
    ),
  );
}

/** What is to be edited, after asking for this date or the series; with its text. Null: nothing. */
export async function zumBearbeiten(t: Termin): Promise<{ alt: Termin; ganz: boolean } | null> {
  const umfang = await frageUmfang(t, "bearbeiten");
  if (!umfang) return null;
  const ganz = umfang === "serie";
  try {
    if (!ganz && t.nachricht !== null) return { alt: t, ganz };
    const alt = ganz ? await holeSerie(t) : await befehle.termin_holen({ id: t.id, konto: t.konto });
    if (!alt && !ganz) melde("Den Termin gibt es beim Anbieter nicht mehr.", "fehler");
    return alt && { alt, ganz };
  } catch (e) {
    meldeFehler(e);
    return null;
  }
}
