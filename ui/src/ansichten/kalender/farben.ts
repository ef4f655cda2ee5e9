// One colour for each calendar. The program keeps it, whether the user chose it or it was the next that was free.

import { useEffect, useMemo } from "react";
import { befehle } from "../../befehle";
import { behalte, speicher, useSpeicher } from "../../grund/speicher";
import { meldeFehler } from "../../teile/Meldungen";
import { postfaecher } from "../../zustand/postfach";

export const FARBEN = [
  ["#d96a6a", "Rot"],
  ["#d9975f", "Orange"],
  ["#c9b458", "Gelb"],
  ["#6fbf73", "Grün"],
  ["#5fa9d9", "Blau"],
  ["#8f7fd9", "Violett"],
  ["#d97fb8", "Rosa"],
  ["#5fc2b8", "Türkis"],
  ["#9aa3ad", "Grau"],
] as const;

type Farben = Readonly<Record<string, string>>;

/** Null until the program has said them. */
const gemerkt = speicher<Farben | null>(null);

/** Calendars without a colour get one that no other has, as long as there is one. */
export function verteile(adressen: readonly string[], da: Farben): Farben {
  const farben: Record<string, string> = { ...da };
  const vergeben = new Set(adressen.map((a) => da[a]));
  for (const adresse of adressen) {
    if (farben[adresse]) continue;
    const erste = new TextEncoder().encode(adresse).reduce((s, b) => s + b, 0);
    const reihe = FARBEN.map((_, i) => FARBEN[(erste + i) % FARBEN.length]![0]);
    farben[adresse] = reihe.find((f) => !vergeben.has(f)) ?? reihe[0]!;
    vergeben.add(farben[adresse]);
  }
  return farben;
}

/** A mailbox keeps its colour however its address is written when it is connected once more. */
const schluessel = (adresse: string) => adresse.toLowerCase();
const adressen = () => postfaecher.lies().konten?.map((k) => schluessel(k.adresse)) ?? [];

/** From now on they keep it, whichever mailboxes come and go. */
function merkeNeue(): void {
  const da = gemerkt.lies();
  if (!da) return;
  const farben = verteile(adressen(), da);
  const neue = adressen().filter((a) => !da[a]);
  if (!neue.length) return;
  gemerkt.setze(farben);
  for (const adresse of neue)
    void befehle.kalender_farbe_setzen({ adresse, farbe: farben[adresse]! }).catch(() => undefined);
}

export function useFarben(): (adresse: string) => string {
  const da = useSpeicher(gemerkt);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const farben = useMemo(() => verteile(adressen(), da ?? {}), [konten, da]);
  useEffect(merkeNeue, [konten, da]);
  return (adresse) => farben[schluessel(adresse)] ?? FARBEN[0][0];
}

export async function ladeFarben(): Promise<void> {
  const farben = await befehle.kalender_farben();
  gemerkt.setze((alt) => behalte(alt ?? undefined, farben));
}

/** Null: any that is free. */
export async function setzeFarbe(konto: string, farbe: string | null): Promise<void> {
  const adresse = schluessel(konto);
  const vorher = gemerkt.lies() ?? {};
  const { [adresse]: _, ...uebrige } = vorher;
  const neue = farbe ?? verteile(adressen(), uebrige)[adresse]!;
  gemerkt.setze({ ...uebrige, [adresse]: neue });
  try {
    await befehle.kalender_farbe_setzen({ adresse, farbe: neue });
  } catch (e) {
    gemerkt.setze(vorher);
    meldeFehler(e);
  }
}
