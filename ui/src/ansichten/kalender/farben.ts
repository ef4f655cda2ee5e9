// One colour for each calendar: the user's choice, or one that follows from the address.

import { useMemo } from "react";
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

const gewaehlt = speicher<Readonly<Record<string, string>>>({});

/** Two calendars with the same colour would look like one: the later one takes the next that is free. */
function verteile(
  adressen: readonly string[],
  wahl: Readonly<Record<string, string>>,
): ReadonlyMap<string, string> {
  const farben = new Map<string, string>();
  const vergeben = new Set(adressen.map((a) => wahl[a]));
  for (const adresse of adressen) {
    let stelle = new TextEncoder().encode(adresse).reduce((s, b) => s + b, 0);
    if (!wahl[adresse] && adressen.length <= FARBEN.length)
      while (vergeben.has(FARBEN[stelle % FARBEN.length]![0])) stelle++;
    const farbe = wahl[adresse] ?? FARBEN[stelle % FARBEN.length]![0];
    vergeben.add(farbe);
    farben.set(adresse, farbe);
  }
  return farben;
}

export function useFarben(): (adresse: string) => string {
  const wahl = useSpeicher(gewaehlt);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const farben = useMemo(() => verteile(konten?.map((k) => k.adresse) ?? [], wahl), [konten, wahl]);
  return (adresse) => farben.get(adresse) ?? FARBEN[0][0];
}

export async function ladeFarben(): Promise<void> {
  const wahl = await befehle.kalender_farben();
  gewaehlt.setze((alt) => behalte(alt, wahl));
}

export async function setzeFarbe(adresse: string, farbe: string | null): Promise<void> {
  const vorher = gewaehlt.lies();
  const { [adresse]: _, ...uebrige } = vorher;
  gewaehlt.setze(farbe ? { ...uebrige, [adresse]: farbe } : uebrige);
  try {
    await befehle.kalender_farbe_setzen({ adresse, farbe });
  } catch (e) {
    gewaehlt.setze(vorher);
    meldeFehler(e);
  }
}
