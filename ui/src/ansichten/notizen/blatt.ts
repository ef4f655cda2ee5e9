// The note in the editor: what is open, what is typed into it, and what becomes of it.

import { speicher } from "../../grund/speicher";
import { textAusHtml } from "../../grund/text";
import { postfaecher } from "../../zustand/postfach";
import { schluessel } from "../ablage/bestand";
import { notizen } from "./notizen";
import { sichere, sichereBald } from "./sichern";
import {
  abdruck,
  aendereZettel,
  eigene,
  hoere,
  istLeer,
  setzeZettel,
  vergissZettel,
  vorFremdem,
  zettelNamens,
  zettelZu,
  type Notiz,
  type Text,
  type Zettel,
} from "./zettel";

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

let hand: (() => void) | null = null;

/** The open sheet hands over here what was typed in the last moment, whenever somebody needs it. */
export function reicheNach(tu: () => void): () => void {
  hand = tu;
  return () => void (hand === tu && (hand = null));
}

export function uebernimm(): void {
  hand?.();
}
vorFremdem(uebernimm);

/** Saves what is open at once, before something else takes its place. */
export function verlasse(): void {
  uebernimm();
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
  const z = zettelZu(n.konto, n.id);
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
  aendereZettel(b.schluessel, { nurLokal });
}

export function schliesse(): void {
  verlasse();
  blatt.setze(null);
  notizen.wahl.setze(null);
}

// Another folder was chosen.
notizen.wahl.horche(() => {
  if (notizen.wahl.lies() === null && blatt.lies()) schliesse();
});

export function zettelVon(b: Blatt): Zettel | undefined {
  return zettelNamens(b.schluessel) ?? zettelZu(b.konto, b.id);
}

/** Where notes stand that have another id since, by the one before or the key of a new note. */
const umgezogen = new Map<string, Pick<Blatt, "konto" | "id">>();

/** The sheet as it would be now, for whoever comes when it has closed. */
export function heute(b: Blatt): Blatt {
  let hier = b;
  for (let neu = umgezogen.get(b.id ?? b.schluessel); neu; neu = umgezogen.get(neu.id!))
    hier = { ...hier, ...neu };
  return hier;
}

/** The stored note behind the open sheet. */
export function gespeicherte(b: Blatt): Notiz | undefined {
  return b.id === null ? undefined : notizen.finde(schluessel({ konto: b.konto, id: b.id }));
}

/**
 * Every key ends here, a moment later. `basis` is the `abdruck` of the stored version that the text grew from, and
 * `davor` the text as it was shown.
 */
export function schreibe(b: Blatt, { titel, html }: Text, basis: string | null, davor: Text): void {
  const z: Zettel = {
    schluessel: b.id === null ? b.schluessel : schluessel({ konto: b.konto, id: b.id }),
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
  setzeZettel(z, davor);
  sichereBald(z.schluessel);
}

/** Ends a conflict between this text and what was stored meanwhile. */
export async function entscheide(z: Zettel, wie: "meine" | "andere" | "beide"): Promise<void> {
  await notizen.lade();
  const da = notizen.finde(schluessel({ konto: z.konto, id: z.id ?? "" }));
  if (wie === "meine") {
    aendereZettel(z.schluessel, { konflikt: undefined, basis: da ? abdruck(da) : null });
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

hoere((b) => {
  const offen = blatt.lies();
  if (b.art === "gesichert") {
    const { schluessel: zu, konto, alt, id, titel, html } = b.was;
    eigene.add(abdruck(b.was));
    if (alt !== id) umgezogen.set(alt ?? zu, { konto, id });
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
      blatt.setze({ ...offen, schluessel: schluessel({ konto, id }), konto, id });
    if (offen?.schluessel === zu && offen.konto !== konto) notizen.wahl.setze(schluessel({ konto, id }));
  } else if (b.art === "kennung") {
    notizen.benenneUm(b.konto, b.alt, b.neu);
    umgezogen.set(b.alt, { konto: b.konto, id: b.neu });
    if (offen?.konto === b.konto && offen.id === b.alt)
      blatt.setze({ ...offen, schluessel: schluessel({ konto: b.konto, id: b.neu }), id: b.neu });
  } else if (b.art === "weg" && offen?.konto === b.konto && (offen.id ?? offen.schluessel) === b.id) {
    blatt.setze(null);
    notizen.wahl.setze(null);
  }
});
