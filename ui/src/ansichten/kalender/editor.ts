// The form for an appointment can be opened from every view and from the window of a message.

import { speicher } from "../../grund/speicher";
import { postfaecher } from "../../zustand/postfach";
import { liesSeite } from "../../grund/seitenspeicher";
import type { NachrichtVoll, Termin } from "../../typen";
import { adresseVon, alsEintrag } from "../verfassen/empfaenger";
import { heute, minuteVon, zeitpunkt } from "./tage";
import { zumBearbeiten, type Eingabe, type Zeiten } from "./taten";

interface Editorstand {
  /** The appointment that is changed; null makes a new one. */
  alt: Termin | null;
  eingabe: Eingabe;
}

export const editor = speicher<Editorstand | null>(null);

/** Addresses whose calendar is not shown. */
export const ausgeblendet = speicher<readonly string[]>(liesSeite("kalender.aus", []));

/** The next full hour today, nine o'clock on any other day. */
export function ueblicheZeit(tag = heute()): Zeiten {
  const stunde = tag === heute() ? Math.min(23, Math.floor(minuteVon(Date.now()) / 60) + 1) : 9;
  const beginnMs = zeitpunkt(tag, stunde * 60);
  return { ganztaegig: false, beginnMs, endeMs: beginnMs + 3_600_000 };
}

export function neuerTermin(vorgabe: Partial<Eingabe> = {}): void {
  const { aktuell, konten } = postfaecher.lies();
  const sichtbar = konten?.filter((k) => !ausgeblendet.lies().includes(k.adresse)) ?? [];
  const konto = sichtbar.find((k) => k.adresse === aktuell) ?? sichtbar[0] ?? konten?.[0];
  editor.setze({
    alt: null,
    eingabe: {
      konto: konto?.adresse ?? "",
      titel: "",
      ort: "",
      nachricht: "",
      teilnehmer: [],
      regel: null,
      ...ueblicheZeit(),
      ...vorgabe,
    },
  });
}

export async function bearbeite(t: Termin): Promise<void> {
  const alt = await zumBearbeiten(t);
  if (!alt) return;
  editor.setze({
    alt,
    eingabe: {
      konto: t.konto,
      titel: alt.titel,
      beginnMs: alt.beginnMs,
      endeMs: alt.endeMs,
      ganztaegig: alt.ganztaegig,
      ort: alt.ort ?? "",
      nachricht: alt.nachricht ?? "",
      teilnehmer: alt.teilnehmer,
      regel: alt.wiederholung,
    },
  });
}

/** An appointment about a message, with everybody who is in it. */
export function terminAus(n: NachrichtVoll, konto: string, eigene: readonly string[]): void {
  const ich = new Set([konto, ...eigene].map((a) => a.toLowerCase()));
  const alle = [{ name: n.fromLabel, email: n.fromEmail }, ...n.anListe, ...n.ccListe]
    .filter(({ email }) => email && !ich.has(email.toLowerCase()))
    .map(alsEintrag);
  const teilnehmer = alle.filter(
    (e, i) => alle.findIndex((a) => adresseVon(a).toLowerCase() === adresseVon(e).toLowerCase()) === i,
  );
  neuerTermin({
    konto,
    titel: n.subject.replace(/^((AW|RE|WG|FW|FWD|Antwort)\s*:\s*)+/i, "").trim(),
    nachricht: n.body.join("\n\n").trim(),
    teilnehmer,
  });
}
