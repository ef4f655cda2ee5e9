import { befehle } from "../../befehle";
import type { Aktionen } from "../../grund/aktionen";
import { imHauptfenster, oeffneFenster } from "../../grund/fenster";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher } from "../../grund/speicher";
import { textAusHtml } from "../../grund/text";
import { frage } from "../../teile/Dialog";
import { melde } from "../../teile/Meldungen";
import { postfaecher } from "../../zustand/postfach";
import { Bestand, schluessel, type Fach } from "../ablage/bestand";
import type { Fachart } from "../ablage/faecher";
import { nacheinander, sichere, sichereBald } from "./sichern";
import {
  abdruck,
  hoere,
  istLeer,
  sage,
  setzeZettel,
  vergissZettel,
  zettel,
  zettelZu,
  type Notiz,
  type Zettel,
} from "./zettel";

const neuere = (a: Notiz, b: Notiz) => b.geaendertMs - a.geaendertMs;
const ordnungVon = (konto: string) => `notizordner.${konto}`;

async function faecher(konto: string): Promise<Fach[]> {
  const alle = await befehle.notizordner({ konto });
  const reihe = liesSeite<string[]>(ordnungVon(konto), []);
  const platz = (f: Fach) => (reihe.includes(f.id) ? reihe.indexOf(f.id) : reihe.length);
  return alle.toSorted((a, b) => platz(a) - platz(b));
}

const mitKonto = (konto: string) => (alle: Awaited<ReturnType<typeof befehle.notizen>>) =>
  alle.map((n): Notiz => ({ ...n, konto }));

export const notizen = new Bestand<Notiz>({
  eintraege: (konto) => befehle.notizen({ konto }).then(mitKonto(konto)),
  faecher,
  suche: (suche, konto) => befehle.notizen({ suche, konto }).then(mitKonto(konto)),
  vergleiche: neuere,
});

// The id may have changed while an earlier write was under way.
const neueKennungen = new Map<string, string>();
function aktuell(id: string): string {
  const neu = neueKennungen.get(id);
  return neu === undefined ? id : aktuell(neu);
}

export const notizordner: Fachart<Notiz> = {
  bestand: notizen,
  name: "Notizordner",
  alle: "Alle Notizen",
  symbol: "note",
  ablegen: async (n, fach) => {
    uebernimm?.();
    const z = zettelZu(n.konto, n.id);
    if (z) await sichere(z.schluessel);
    await notizen.schreibe(n, { ordner: fach.id }, (id) =>
      nacheinander(async () => {
        const alt = aktuell(id);
        const neu = await befehle.notiz_ablegen({ id: alt, ordner: fach.id, konto: n.konto });
        if (neu !== alt) sage({ art: "kennung", konto: n.konto, alt, neu });
        return neu;
      }),
    );
  },
  // The page keeps the order as well, so a refusal changes nothing for the user.
  ordne: (konto, kennungen) => {
    merkeSeite(ordnungVon(konto), kennungen);
    return befehle.notizordner_rang({ kennungen, konto }).catch(() => undefined);
  },
  legeAn: (konto, name) => befehle.notizordner_anlegen({ name, konto }),
  entferne: (fach) => befehle.notizordner_entfernen({ id: fach.id, konto: fach.konto }),
};

/** The note in the editor. It stays the same one when it gets another id. */
export interface Blatt {
  nummer: number;
  schluessel: string;
  konto: string;
  id: string | null;
  ordner: string;
  nurLokal: boolean;
}

export const blatt = speicher<Blatt | null>(null);
let nummer = 0;

let uebernimm: (() => void) | null = null;

/** The open sheet hands over here what was typed in the last moment, whenever somebody needs it. */
export function reicheNach(tu: () => void): () => void {
  uebernimm = tu;
  return () => void (uebernimm === tu && (uebernimm = null));
}

/** Saves what is open at once, before something else takes its place. */
export function verlasse(): void {
  uebernimm?.();
  const b = blatt.lies();
  const z = b && zettelVon(b);
  if (!z) return;
  if (istLeer(z)) vergissZettel(z.schluessel);
  else void sichere(z.schluessel);
}

export function oeffne(n: Notiz): void {
  const b = blatt.lies();
  if (b && b.konto === n.konto && (b.id ?? b.schluessel) === n.id) return;
  verlasse();
  const z = zettelZu(n.konto, n.id) ?? zettel.lies()[n.id];
  blatt.setze({
    nummer: ++nummer,
    schluessel: z?.schluessel ?? schluessel(n),
    konto: n.konto,
    id: z ? z.id : n.id,
    ordner: n.ordner,
    nurLokal: false,
  });
  notizen.wahl.setze(schluessel(n));
}

export function neueNotiz(): void {
  verlasse();
  const fach = notizen.fach.lies();
  const konto = fach?.konto ?? postfaecher.lies().aktuell ?? "";
  const kennung = `neu-${crypto.randomUUID()}`;
  notizen.suche("");
  blatt.setze({
    nummer: ++nummer,
    schluessel: kennung,
    konto,
    id: null,
    ordner: fach && !fach.standard ? fach.id : "",
    nurLokal: false,
  });
  notizen.wahl.setze(schluessel({ konto, id: kennung }));
}

/** Only before the program knows the note. */
export function setzeNurLokal(b: Blatt, nurLokal: boolean): void {
  blatt.setze({ ...b, nurLokal });
  const z = zettelVon(b);
  if (z) setzeZettel({ ...z, nurLokal });
}

export function schliesse(): void {
  verlasse();
  blatt.setze(null);
  notizen.wahl.setze(null);
}

export function zettelVon(b: Blatt): Zettel | undefined {
  return zettel.lies()[b.schluessel] ?? zettelZu(b.konto, b.id);
}

/** The stored note behind the open sheet. */
export function gespeicherte(b: Blatt): Notiz | undefined {
  return b.id === null ? undefined : notizen.finde(schluessel({ konto: b.konto, id: b.id }));
}

/** Every key ends here, a moment later. `basis` is the `abdruck` of the stored version that the text grew from. */
export function schreibe(b: Blatt, titel: string, html: string, basis: string | null): void {
  const z: Zettel = {
    schluessel: b.schluessel,
    konto: b.konto,
    id: b.id,
    ordner: b.ordner,
    nurLokal: b.nurLokal,
    basis,
    ...zettelVon(b),
    titel,
    html,
    seit: Date.now(),
  };
  // Without a place here the text goes to the program at once.
  if (setzeZettel(z)) sichereBald(z.schluessel);
  else void sichere(z.schluessel);
}

/** The notes as they are being written, in every window and before the program knows them. */
export function mitZetteln(
  eintraege: readonly Notiz[],
  alle: Readonly<Record<string, Zettel>>,
  fach: Fach | null,
  mitNeuen: boolean,
): readonly Notiz[] {
  const offene = Object.values(alle);
  if (!offene.length) return eintraege;
  const je = new Map(offene.map((z) => [`${z.konto}/${z.id ?? ""}`, z]));
  const geschrieben = (z: Zettel) => ({
    titel: z.titel,
    html: z.html,
    text: textAusHtml(z.html),
    geaendertMs: z.seit,
  });
  const neue = offene
    .filter((z) => mitNeuen && z.id === null && !istLeer(z))
    .filter(
      (z) =>
        !fach || (fach.konto === z.konto && (z.ordner ? z.ordner === fach.id : fach.standard || !fach.id)),
    )
    .map((z) => ({
      id: z.schluessel,
      konto: z.konto,
      ordner: z.ordner,
      nurHier: z.nurLokal,
      erstelltMs: z.seit,
      ...geschrieben(z),
    }));
  const alte = eintraege.map((n) => {
    const z = je.get(schluessel(n));
    return z ? { ...n, ...geschrieben(z) } : n;
  });
  return [...neue, ...alte].toSorted(neuere);
}

/** Ends a conflict between this text and what was stored meanwhile. */
export async function entscheide(z: Zettel, wie: "meine" | "andere" | "beide"): Promise<void> {
  await notizen.lade();
  const da = notizen.finde(schluessel({ konto: z.konto, id: z.id ?? "" }));
  if (wie === "meine") {
    setzeZettel({ ...z, konflikt: undefined, basis: da ? abdruck(da) : null });
    await sichere(z.schluessel);
    return;
  }
  if (wie === "beide") await legeDaneben(z);
  vergissZettel(z.schluessel);
  // The sheet begins anew, with what is stored.
  blatt.setze((b) => b && { ...b, nummer: ++nummer });
}

/** For a text whose note has gone: it becomes a new one. */
export async function alsNeue(z: Zettel): Promise<void> {
  await legeDaneben(z);
  vergissZettel(z.schluessel);
  blatt.setze(null);
  await notizen.lade();
}

async function legeDaneben(z: Zettel): Promise<void> {
  const kennung = `neu-${crypto.randomUUID()}`;
  setzeZettel({
    ...z,
    schluessel: kennung,
    id: null,
    titel: `${z.titel.trim() || "Notiz"} (eigene Fassung)`,
    basis: null,
    unterwegs: undefined,
    konflikt: undefined,
    fehler: undefined,
  });
  await sichere(kennung);
}

async function entferne(n: Notiz): Promise<void> {
  const antwort = await frage({
    titel: `„${n.titel.trim() || "Notiz"}“ löschen?`,
    ja: "Notiz löschen",
    gefahr: true,
  });
  if (antwort !== "ja") return;
  uebernimm?.();
  const z = zettelZu(n.konto, n.id) ?? zettel.lies()[n.id];
  if (z) vergissZettel(z.schluessel);
  sage({ art: "weg", konto: n.konto, id: n.id });
  if (z?.id === null) return;
  await notizen.schreibe(n, null, (id) =>
    nacheinander(async () => {
      const { weg, hinweis } = await befehle.notiz_loeschen({ id: aktuell(id), konto: n.konto });
      if (!weg) melde("Die Notiz war schon nicht mehr da.");
      else if (hinweis) melde(hinweis);
    }),
  );
}

export const NOTIZAKTIONEN: Aktionen<Notiz> = [
  {
    name: "fenster",
    text: "In eigenem Fenster",
    symbol: "arrow-square-out",
    geht: imHauptfenster,
    tu: (n) => {
      merkeSeite("notizen.offen", { konto: n.konto, id: n.id });
      return oeffneFenster("notizen", "Notizen", { konto: n.konto });
    },
  },
  { name: "entfernen", text: "Löschen …", symbol: "trash", taste: "Entf", gefahr: true, tu: entferne },
];

hoere((b) => {
  const offen = blatt.lies();
  if (b.art === "gesichert") {
    const { schluessel: zu, konto, alt, id, titel, html } = b.was;
    if (alt !== null && alt !== id) neueKennungen.set(alt, id);
    const bisher = notizen.finde(schluessel({ konto, id: alt ?? id }));
    notizen.nimm(
      {
        erstelltMs: Date.now(),
        ordner: offen?.schluessel === zu ? offen.ordner : "",
        nurHier: false,
        ...bisher,
        id,
        konto,
        titel,
        html,
        text: textAusHtml(html),
        geaendertMs: Date.now(),
      },
      alt ?? zu,
    );
    if (offen?.schluessel === zu || (offen?.konto === konto && alt !== null && offen.id === alt))
      blatt.setze({ ...offen, id });
  } else if (b.art === "kennung") {
    neueKennungen.set(b.alt, b.neu);
    notizen.benenneUm(b.konto, b.alt, b.neu);
    const z = zettelZu(b.konto, b.alt);
    if (z) setzeZettel({ ...z, id: b.neu });
    if (offen?.konto === b.konto && offen.id === b.alt) blatt.setze({ ...offen, id: b.neu });
  } else if (b.art === "weg" && offen?.konto === b.konto && (offen.id ?? offen.schluessel) === b.id) {
    blatt.setze(null);
    notizen.wahl.setze(null);
  }
});
