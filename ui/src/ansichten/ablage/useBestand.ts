import { useEffect, useMemo } from "react";
import { useSpeicher } from "../../grund/speicher";
import { postfaecher } from "../../zustand/postfach";
import { beiAenderung } from "../../zustand/takte";
import type { Bestand, Stand } from "./bestand";
import { fachVon, type Eintrag, type Fach } from "./fach";

/** What the list shows: the search's result or everything, in the chosen folder. */
export function sichtbare<E extends Eintrag>(
  { je, treffer }: Stand<E>,
  fach: Fach | null,
  vergleiche: (a: E, b: E) => number,
): readonly E[] | undefined {
  if (!je) return undefined;
  const konten = Object.values(je);
  const alle = treffer ?? konten.flatMap((k) => k.eintraege);
  if (!fach) return konten.length > 1 ? alle.toSorted(vergleiche) : alle;
  const faecher = je[fach.konto]?.faecher ?? [];
  return alle.filter((e) => e.konto === fach.konto && (fachVon(e, faecher)?.id ?? "") === fach.id);
}

/** Loads while the view is shown, and again whenever the program has something new. */
export function useBestand<E extends Eintrag>(b: Bestand<E>) {
  const stand = useSpeicher(b.stand);
  const fach = useSpeicher(b.fach);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  useEffect(() => void b.lade(), [b, konten]);
  useEffect(() => beiAenderung(() => void b.lade()), [b]);
  return {
    stand,
    fach,
    eintraege: useMemo(() => sichtbare(stand, fach, b.quelle.vergleiche), [b, stand, fach]),
    gewaehlt: useSpeicher(b.wahl),
  };
}
