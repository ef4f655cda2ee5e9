// How much there is besides mail, in all accounts together.

import { befehle } from "../befehle";
import { speicher } from "../grund/speicher";
import { einzeln } from "../neues";
import type { Bestand } from "../typen";
import { postfaecher } from "./postfach";

const LEER: Bestand = { kontakte: 0, termine: 0, aufgabenOffen: 0, aufgabenUeberfaellig: 0, notizen: 0 };

export const bestand = speicher<Bestand>(LEER);

export const ladeBestand = einzeln(async () => {
  const konten = postfaecher.lies().konten?.map((k) => k.adresse) ?? [];
  // Without an account the program keeps tasks and notes all the same.
  const je = await Promise.all((konten.length ? konten : [null]).map((konto) => befehle.bestand({ konto })));
  const summe = { ...LEER };
  for (const b of je) for (const was of Object.keys(LEER) as (keyof Bestand)[]) summe[was] += b[was];
  bestand.setze(summe);
});
