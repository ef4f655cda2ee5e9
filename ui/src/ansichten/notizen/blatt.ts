// The note in the editor: what is open, what is typed into it, and what becomes of it.

import { speicher } from "../../grund/speicher";
import { eigenesKonto } from "../../zustand/postfach";
import { benenneUm, kennung, schluessel } from "../ablage/aenderungen";
import { notizen } from "./notizen";
import { sichere, sichereBald } from "./sichern";
import {
  aendere,
  getippt,
  istLeer,
  nameVon,
  vorFremdem,
  zettel,
  zettelZu,
  type Notiz,
  type Text,
  type Zettel,
} from "./zettel";

/** The note in the editor. It stays the same one when it gets another id. */
export interface Blatt {
  nummer: number;
  /** Of its sheet. */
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
  if (istLeer(z)) void aendere(z.schluessel, () => undefined);
  else void sichere(z.schluessel, true);
}

export function oeffne(n: Notiz): void {
  const b = blatt.lies();
  if (b && nameVon(b) === schluessel(n)) return;
  verlasse();
  const z = zettelZu(n);
  blatt.setze({
    nummer: ++nummer,
    schluessel: z?.schluessel ?? kennung(n),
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
  const konto = fach?.konto ?? eigenesKonto();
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
  if (zettelVon(b)) void aendere(b.schluessel, (z) => z && { ...z, nurLokal });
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
  return zettel.lies()[b.schluessel] ?? zettelZu({ konto: b.konto, id: b.id ?? b.schluessel });
}

/** The stored note behind the sheet, also when it has another id since. */
export function gespeicherte(b: Blatt): Notiz | undefined {
  return notizen.finde(nameVon(b));
}

/**
 * Every key ends here, a moment later. `davor` is the text as it was shown, and `stamm` the stored note that it came from.
 */
export function schreibe(b: Blatt, neu: Text, davor: Text, stamm: Text | null): void {
  const { konto, id, ordner, nurLokal } = b;
  const da = zettelVon(b);
  const name = da?.schluessel ?? (id === null ? b.schluessel : kennung({ konto, id }));
  const vorher = da ? da.vorher : stamm;
  const leer = { schluessel: name, konto, id, ordner, nurLokal, vorher, seit: Date.now() };
  void aendere(name, getippt(neu, davor, { ...leer, ...neu }));
  sichereBald(name);
}

/** For a text whose note has gone: it becomes a new one. */
export async function alsNeue(z: Zettel): Promise<void> {
  const kennung = `neu-${crypto.randomUUID()}`;
  await aendere(kennung, () => ({ ...z, schluessel: kennung, id: null, vorher: null, fehler: undefined }));
  await aendere(z.schluessel, () => undefined);
  blatt.setze(null);
  await sichere(kennung, true);
}

// A new note goes by its id as soon as it has one, in every window.
zettel.horche(() => {
  const b = blatt.lies();
  const z = b && zettelVon(b);
  if (!z || z.id === null || (b.id === z.id && b.konto === z.konto)) return;
  benenneUm({ konto: z.konto, id: b.id ?? b.schluessel }, z.id);
  blatt.setze({ ...b, konto: z.konto, id: z.id });
  notizen.wahl.setze(schluessel({ konto: z.konto, id: z.id }));
});

const kanal = new BroadcastChannel("qd.notizen.weg");

/** It is being deleted. */
export function schliesseUeberall(n: Notiz): void {
  const { konto, id } = n;
  kanal.postMessage({ konto, id });
  schliesseWenn(n);
}

function schliesseWenn(weg: Pick<Notiz, "konto" | "id">): void {
  const b = blatt.lies();
  if (!b || nameVon(b) !== schluessel(weg)) return;
  blatt.setze(null);
  notizen.wahl.setze(null);
}
kanal.onmessage = ({ data }: MessageEvent<Pick<Notiz, "konto" | "id">>) => schliesseWenn(data);
