// Contacts, tasks and notes of the made-up mailbox.

import type { Aufgabe, Kontakt, Notiz, Sammlung } from "../src/typen";
import { ICH, TEAM } from "./postfach";

type Argumente = Record<string, unknown>;

const TAG = 86_400_000;
const heute = Math.floor(Date.now() / TAG) * TAG;
const konto = (a: Argumente) => (typeof a.konto === "string" ? a.konto : ICH);
let nummer = 0;

/** One kind of entry, kept for each account, with the commands that all kinds have. */
function ablage<E extends { id: string; ordner: string }>(namen: string[], eintraege: E[]) {
  const je = new Map<string, E[]>([
    [ICH, eintraege],
    [TEAM, []],
  ]);
  const faecher = namen.map((name, i) => ({ id: `f${i}`, name, standard: i === 0 }));
  const alle = (a: Argumente) => je.get(konto(a)) ?? [];
  return {
    alle,
    faecher: (a: Argumente): Sammlung[] =>
      faecher
        .filter((f) => f.standard || konto(a) === ICH)
        .map((f) => ({
          ...f,
          konto: konto(a),
          anzahl: alle(a).filter((e) => e.ordner === f.id || (f.standard && !e.ordner)).length,
        })),
    legeAn(a: Argumente): Sammlung {
      const neu = { id: `f${++nummer}-neu`, name: String(a.name), standard: false };
      faecher.push(neu);
      return { ...neu, konto: konto(a), anzahl: 0 };
    },
    entferneFach: (a: Argumente) =>
      void faecher.splice(
        faecher.findIndex((f) => f.id === a.id),
        1,
      ),
    merke(a: Argumente, neu: Omit<E, "id" | "ordner">): string {
      const da = alle(a).find((e) => e.id === a.id);
      if (da) return Object.assign(da, neu).id;
      const id = `neu${++nummer}`;
      je.set(konto(a), [{ ...neu, id, ordner: String(a.ordner ?? "") } as E, ...alle(a)]);
      return id;
    },
    verschiebe(a: Argumente): string {
      const da = alle(a).find((e) => e.id === a.id);
      if (da) da.ordner = String(a.nach ?? a.ordner);
      return String(a.id);
    },
    entferne(a: Argumente): boolean {
      const bleiben = alle(a).filter((e) => e.id !== a.id);
      const weg = bleiben.length < alle(a).length;
      je.set(konto(a), bleiben);
      return weg;
    },
  };
}

const VORNAMEN = ["Ayşe", "Björn", "Claudia", "Friederike", "Günter", "Jörg", "Łukasz", "Özgür", "Zoë"];
const NACHNAMEN = ["Böhm", "Donnersmarck-Hohenlohe", "Krüger", "Nowak", "Weiß", "Yılmaz"];

const kontakte = ablage<Kontakt>(
  ["Kontakte", "Lieferanten"],
  Array.from({ length: 3000 }, (_, i) => {
    const name = `${VORNAMEN[Math.floor(i / 334)]} ${NACHNAMEN[i % NACHNAMEN.length]}`;
    return {
      id: `k${i}`,
      konto: ICH,
      ordner: i % 7 ? "" : "f1",
      name,
      adressen: [`person${i}@firma.example`],
      telefone: i % 3 ? [`+49 711 ${10_000 + i}`] : [],
      telefonarten: i % 3 ? ["mobil" as const] : [],
      firma: i % 4 ? "Beispiel Bau GmbH" : null,
      anschrift: null,
      anrede: i % 5 ? "" : i % 2 ? "du" : "sie",
      anredeGesetzt: i % 10 === 0,
      binIch: i === 4,
    };
  }),
);

const aufgaben = ablage<Aufgabe>(
  ["Aufgaben", "Baustelle"],
  [-9, -1, 0, 0, 1, 3, 8, 40, null, null].map((tage, i) => ({
    id: `a${i}`,
    titel: `Aufgabe ${i + 1}: Unterlagen für die Betriebsprüfung ${i % 3 ? "" : "zusammenstellen und verschicken"}`,
    faelligMs: tage === null ? null : heute + tage * TAG,
    erledigt: i === 9,
    quelle: null,
    ordner: i % 4 ? "" : "f1",
    nurHier: i === 2,
  })),
);

const notizen = ablage<Notiz>(
  ["Notizen", "Besprechungen"],
  ["Zugang Baustelle", "", "Fragen an die Statikerin"].map((titel, i) => ({
    id: `n${i}`,
    titel,
    text: "Tor 2, Anmeldung beim Pförtner.\nHelm mitbringen.",
    html: i ? "<p>Tor 2, Anmeldung beim <b>Pförtner</b>.</p><ul><li>Helm mitbringen.</li></ul>" : "",
    erstelltMs: Date.now() - i * 3 * TAG,
    geaendertMs: Date.now() - i * 3 * TAG,
    ordner: "",
    nurHier: false,
  })),
);

const enthaelt = (a: Argumente, ...felder: (string | null)[]) =>
  felder.some((f) => f?.toLowerCase().includes(String(a.suche ?? "").toLowerCase()));

export const ABLAGE: Record<string, (a: Argumente) => unknown> = {
  kontakte: kontakte.alle,
  kontakte_suchen: (a) =>
    kontakte
      .alle(a)
      .filter((k) => enthaelt(a, k.name, k.firma))
      .slice(0, 200),
  kontaktordner: (a) => kontakte.faecher(a).map(({ anzahl: _, ...f }) => f),
  kontaktordner_rang: () => null,
  kontakt_speichern: (a) => {
    const { name, firma, adressen, telefone, telefonarten = [], anschrift } = a as unknown as Kontakt;
    const neu = { name, firma, adressen, telefone, telefonarten, anschrift, konto: konto(a) };
    return kontakte.merke(a, { ...neu, anrede: "", anredeGesetzt: false, binIch: false });
  },
  kontakt_entfernen: (a) => void kontakte.entferne(a),
  kontakt_verschieben: kontakte.verschiebe,
  telefon_waehlt: () => false,
  aufgaben: aufgaben.alle,
  aufgabenordner: aufgaben.faecher,
  aufgabenordner_anlegen: aufgaben.legeAn,
  aufgabenordner_entfernen: aufgaben.entferneFach,
  aufgabe_merken: (a) => {
    const { titel, faelligMs, erledigt, quelle } = a as unknown as Aufgabe;
    return aufgaben.merke(a, { titel, faelligMs, erledigt, quelle, nurHier: false });
  },
  aufgabe_loeschen: aufgaben.entferne,
  aufgabe_ablegen: aufgaben.verschiebe,
  notizen: (a) =>
    notizen
      .alle(a)
      .filter((n) => enthaelt(a, n.titel, n.text))
      .toSorted((x, y) => y.geaendertMs - x.geaendertMs),
  notizordner: notizen.faecher,
  notizordner_anlegen: notizen.legeAn,
  notizordner_entfernen: notizen.entferneFach,
  notizordner_rang: () => null,
  notiz_merken: (a) => {
    const { titel, text, html, nurLokal } = a as unknown as Notiz & { nurLokal?: boolean };
    const jetzt = Date.now();
    return notizen.merke(a, {
      titel,
      text,
      html,
      erstelltMs: jetzt,
      geaendertMs: jetzt,
      nurHier: Boolean(nurLokal),
    });
  },
  notiz_loeschen: (a) => ({ weg: notizen.entferne(a), hinweis: null }),
  notiz_ablegen: notizen.verschiebe,
};
