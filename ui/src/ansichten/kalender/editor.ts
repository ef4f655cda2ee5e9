// What the form for an appointment starts with.

import { Ablehnung } from "../../aufruf";
import { befehle } from "../../befehle";
import { meldeFehler } from "../../teile/Meldungen";
import { eigenesKonto, kenneKonten, postfaecher } from "../../zustand/postfach";
import type { Termin } from "../../typen";
import { fehltPostfach } from "../start/OhnePostfach";
import { ausgeblendet } from "./sichtbar";
import { heute, minuteVon, zeitpunkt, type Tag } from "./tage";
import { editor } from "./formular";
import type { Eingabe, Zeiten } from "./eingabe";
import { zumBearbeiten } from "./taten";

/** The next full hour today, nine on any other day. Late at night that is tomorrow, unless a day was chosen. */
export function ueblicheZeit(gewaehlt?: Tag): Zeiten {
  const naechste = Math.floor(minuteVon(Date.now()) / 60) + 1;
  const tag = gewaehlt ?? heute() + (naechste > 23 ? 1 : 0);
  const stunde = tag === heute() ? Math.min(23, naechste) : 9;
  const beginnMs = zeitpunkt(tag, stunde * 60);
  return { ganztaegig: false, beginnMs, endeMs: beginnMs + 3_600_000 };
}

export function neuerTermin(vorgabe: Partial<Eingabe> = {}): void {
  const { konten } = postfaecher.lies();
  if (fehltPostfach("Termine")) return;
  const sichtbar = konten?.filter((k) => !ausgeblendet.lies().includes(k.adresse)) ?? [];
  const konto = sichtbar.find((k) => k.adresse === eigenesKonto()) ?? sichtbar[0] ?? konten?.[0];
  editor.setze({
    alt: null,
    ganz: false,
    eingabe: {
      nummer: crypto.randomUUID(),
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
  const gewaehlt = await zumBearbeiten(t);
  if (!gewaehlt) return;
  const { alt, ganz } = gewaehlt;
  editor.setze({
    alt,
    ganz,
    eingabe: {
      nummer: crypto.randomUUID(),
      konto: t.konto,
      titel: alt.titel,
      beginnMs: alt.beginnMs,
      endeMs: alt.endeMs,
      ganztaegig: alt.ganztaegig,
      ort: alt.ort ?? "",
      nachricht: alt.nachricht ?? "",
      teilnehmer: alt.teilnehmer,
      regel: alt.wiederholung,
      ...(ganz && { terminMs: t.beginnMs }),
    },
  });
}

/** An appointment about a message. Whoever is in that isn't invited by it: guests are those whom the user enters. */
export async function terminAus({ id, konto }: { id: string; konto: string }): Promise<void> {
  try {
    // The second one fetches a message that another device has just filed.
    const n = (await befehle.message({ id, konto })) ?? (await befehle.nachricht_zitieren({ id, konto }));
    if (!n) throw new Ablehnung("Die Nachricht liegt hier nicht mehr.");
    await kenneKonten();
    neuerTermin({
      konto: eigenesKonto(konto),
      titel: n.subject.replace(/^((AW|RE|WG|FW|FWD|Antwort)\s*:\s*)+/i, "").trim(),
      nachricht: n.body.join("\n\n").trim(),
    });
  } catch (e) {
    meldeFehler(e);
  }
}
