import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { meldeFehler } from "../../teile/Meldungen";
import type { Kategorie } from "../../typen";

export const kategorien = speicher<readonly Kategorie[]>([]);

export async function ladeKategorien(): Promise<void> {
  // The labels work without their colours.
  await befehle.kategorie_farben().then(kategorien.setze, () => undefined);
}

export async function faerbeKategorie(name: string, farbe: string): Promise<void> {
  const alt = kategorien.lies();
  kategorien.setze(alt.map((k) => (k.name === name ? { ...k, farbe, gewaehlt: true } : k)));
  try {
    await befehle.kategorie_farbe_setzen({ name, farbe });
  } catch (e) {
    kategorien.setze(alt);
    meldeFehler(e);
  }
}

export async function vergissKategorie(name: string): Promise<void> {
  try {
    await befehle.kategorie_vergessen({ name });
  } catch (e) {
    meldeFehler(e);
  }
  await ladeKategorien();
}
