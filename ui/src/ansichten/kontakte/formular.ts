// The contact that is being written. It outlives the view, so that looking something up elsewhere loses nothing.

import type { Grenzen } from "../../../programm";
import { Ablehnung, grundVon } from "../../aufruf";
import { befehle } from "../../befehle";
import { formularplatz, merkeTippen } from "../../grund/getipptes";
import { verlasseFormular } from "../../teile/formularende";
import { meldeFehler } from "../../teile/Meldungen";
import type { Anschrift, Kontakt, Nummernart } from "../../typen";
import { bleibendesKonto, istEntfernt, kenneKonten } from "../../zustand/postfach";
import { holeNachFehlschlag } from "../../zustand/takte";
import { benenneUm } from "../ablage/aenderungen";

export const HOECHSTENS: Grenzen["kontaktadressen"] = 3;

export interface Kontaktangaben {
  name: string;
  firma: string;
  adressen: string[];
  telefone: Nummer[];
  anschrift: Anschrift;
}

interface Nummer {
  art: Nummernart;
  nummer: string;
}

export const NUMMERNARTEN: readonly (readonly [Nummernart, string])[] = [
  ["geschaeftlich", "Geschäftlich"],
  ["mobil", "Mobil"],
  ["privat", "Privat"],
  ["", "Telefon"],
];

/** What the contact has, and an empty field for each kind that is missing. */
function nummernfelder(kontakt?: Kontakt): Nummer[] {
  const da = kontakt?.telefone.map((nummer, i) => ({ nummer, art: kontakt.telefonarten[i] ?? "" })) ?? [];
  return NUMMERNARTEN.flatMap(([art]) => {
    const davon = da.filter((n) => n.art === art);
    return davon.length || !art ? davon : [{ art, nummer: "" }];
  });
}

export interface Formular {
  /** Tells the program that it is the same one when it is saved again. */
  nummer: string;
  /** Null for a new contact. */
  kontakt: Pick<Kontakt, "id"> | null;
  /** Where a new contact goes. */
  konto: string;
  ordner: string;
  anfang: Kontaktangaben;
  angaben: Kontaktangaben;
  /** Was half written, or still being saved, when this one was begun. It comes back unless it is stored by then. */
  davor?: Formular | null;
}

export const formular = formularplatz<Formular | null>(
  "kontakt",
  null,
  (f) => f !== null && (istGeaendert(f) || Boolean(f.davor)),
);

const oeffne = (neues: Formular) =>
  formular.setze((da) => ({ ...neues, davor: da && istGeaendert(da) ? da : da?.davor }));

const KEINE_ANSCHRIFT: Anschrift = {
  art: "geschaeftlich",
  strasse: "",
  plz: "",
  ort: "",
  region: "",
  land: "",
};

/** Opens a form for the contact, unless the user stays in another one. */
export async function bearbeite(kontakt: Kontakt): Promise<void> {
  if (!(await verlasse())) return;
  const angaben = {
    name: kontakt.name,
    firma: kontakt.firma ?? "",
    adressen: kontakt.adressen,
    telefone: nummernfelder(kontakt),
    anschrift: kontakt.anschrift ?? KEINE_ANSCHRIFT,
  };
  const nummer = crypto.randomUUID();
  oeffne({ nummer, kontakt, konto: kontakt.konto, ordner: kontakt.ordner, anfang: angaben, angaben });
}

const leer = (): Kontaktangaben => ({
  name: "",
  firma: "",
  adressen: [],
  telefone: nummernfelder(),
  anschrift: KEINE_ANSCHRIFT,
});

/** Opens an empty form at once: who calls for it types on, whatever becomes of the one before. */
export function neuerKontakt(konto: string, ordner: string): void {
  oeffne({ nummer: crypto.randomUUID(), kontakt: null, konto, ordner, anfang: leer(), angaben: leer() });
}

const gefuellt = (liste: readonly string[]) => liste.map((t) => t.trim()).filter(Boolean);

/** As the program will keep it: what only holds blanks is nothing. */
export function bereinigt({ name, firma, adressen, telefone, anschrift }: Kontaktangaben) {
  const { art, ...rest } = anschrift;
  const nummern = telefone.filter(({ nummer }) => nummer.trim());
  return {
    name: name.trim(),
    firma: firma.trim() || null,
    adressen: gefuellt(adressen),
    telefone: nummern.map(({ nummer }) => nummer.trim()),
    telefonarten: nummern.map((n) => n.art),
    anschrift: Object.values(rest).some((t) => t.trim()) ? { art, ...rest } : null,
  };
}

export function istGeaendert({ anfang, angaben }: Formular): boolean {
  return JSON.stringify(bereinigt(anfang)) !== JSON.stringify(bereinigt(angaben));
}

/**
 * The form as it would be saved by now: without its account, a contact becomes a new one in another. The form itself
 * stays what it is, for the account may be connected again.
 */
export function mitZiel(f: Formular): Formular {
  if (f.kontakt && !istEntfernt(f.konto)) return f;
  const konto = bleibendesKonto(f.konto);
  const neu = f.kontakt && { kontakt: null, anfang: leer() };
  return konto === f.konto ? f : { ...f, ...neu, konto, ordner: "" };
}

interface Ort {
  konto: string;
  id: string;
}

async function sende(f: Formular): Promise<Ort> {
  await merkeTippen("formular/kontakt");
  await kenneKonten();
  const { nummer, kontakt, konto, ordner, anfang, angaben } = mitZiel(f);
  try {
    const id = await befehle.kontakt_speichern({
      id: kontakt?.id,
      ...bereinigt(angaben),
      ordner,
      vorher: kontakt && bereinigt(anfang),
      formular: nummer,
      konto,
    });
    if (kontakt) benenneUm({ konto, id: kontakt.id }, id);
    return { konto, id };
  } catch (e) {
    if (!kontakt || grundVon(e) !== "weg") throw e;
    // It may have been typed on meanwhile.
    formular.setze((jetzt) =>
      jetzt?.nummer === nummer ? { ...jetzt, kontakt: null, anfang: leer() } : jetzt,
    );
    void holeNachFehlschlag(e, konto);
    throw new Ablehnung(
      "Diesen Kontakt gibt es nicht mehr: Er wurde auf einem anderen Gerät gelöscht. „Speichern“ legt ihn neu an.",
    );
  }
}

/** The saves that run, by the numbers of their forms, and whether they succeed. */
const laufende = new Map<string, Promise<boolean>>();

/** What is left to do in the forms once `f` is stored: it closes, unless more was typed into it meanwhile. */
function nach(da: Formular | null, f: Formular, ort: Ort): Formular | null {
  if (da?.nummer !== f.nummer) return da?.davor ? { ...da, davor: nach(da.davor, f, ort) } : da;
  const weiter = { ...da, kontakt: { id: ort.id }, konto: ort.konto, anfang: f.angaben };
  return istGeaendert(weiter) ? weiter : (da.davor ?? null);
}

/** Answers where the contact is stored. */
export function speichere(f: Formular): Promise<Ort> {
  const gesendet = sende(f).then((ort) => {
    formular.setze((da) => nach(da, f, ort));
    return ort;
  });
  const gelingt = gesendet
    .then(
      () => true,
      () => false,
    )
    .finally(() => {
      if (laufende.get(f.nummer) === gelingt) laufende.delete(f.nummer);
    });
  laufende.set(f.nummer, gelingt);
  return gesendet;
}

/** Closes the form, after a question when something would be lost. False when the user stays in it. */
export async function verlasse(): Promise<boolean> {
  // What is being saved is no question. If it is refused, the form says why.
  if ((await laufende.get(formular.lies()?.nummer ?? "")) === false) return false;
  const f = formular.lies();
  return verlasseFormular({
    was: "Kontakt",
    geaendert: f !== null && istGeaendert(f),
    speichere: async () => {
      try {
        await speichere(f!);
        return formular.lies()?.nummer !== f!.nummer;
      } catch (e) {
        meldeFehler(e);
        return false;
      }
    },
    verwirf: () => formular.setze((da) => da?.davor ?? null),
  });
}
