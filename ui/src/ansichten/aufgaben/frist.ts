// Tasks in groups by their due date.

import { heute } from "../../grund/frist";
import { TAG_MS } from "../../grund/zeit";

export type Gruppe = "ueberfaellig" | "heute" | "woche" | "spaeter" | "ohne" | "erledigt";

export const GRUPPEN: readonly (readonly [Gruppe, string])[] = [
  ["ueberfaellig", "Überfällig"],
  ["heute", "Heute"],
  ["woche", "Diese Woche"],
  ["spaeter", "Später"],
  ["ohne", "Ohne Frist"],
  ["erledigt", "Erledigt"],
];

export function gruppeVon(a: { faelligMs: number | null; erledigt: boolean }, ab = heute()): Gruppe {
  if (a.erledigt) return "erledigt";
  if (a.faelligMs === null) return "ohne";
  const tag = Math.floor(a.faelligMs / TAG_MS) * TAG_MS;
  if (tag < ab) return "ueberfaellig";
  if (tag === ab) return "heute";
  const naechsterMontag = ab + ((8 - new Date(ab).getUTCDay()) % 7 || 7) * TAG_MS;
  return tag < naechsterMontag ? "woche" : "spaeter";
}
