import { useEffect, useMemo } from "react";
import { useSpeicher } from "../../grund/speicher";
import { postfaecher } from "../../zustand/postfach";
import { beiAenderung } from "../../zustand/takte";
import type { Bestand, Stand } from "./bestand";
import { fachVon, type Eintrag, type Fach } from "./fach";

/** What the list shows: the search's result or everything, in the chosen folder. */
export function sichtbare<E extends Eintrag>(
  bestand: Bestand<E>,
  { je, treffer }: Stand<E> = bestand.stand.lies(),
  fach: Fach | null = bestand.fach.lies(),
): readonly E[] | undefined {
  if (!je) return undefined;
  if (!fach && treffer && Object.keys(je).length > 1) return treffer.toSorted(bestand.quelle.vergleiche);
  if (!fach) return treffer ?? bestand.alle(je);
  const { eintraege = [], faecher = [] } = je[fach.konto] ?? {};
  return (treffer ?? eintraege).filter(
    (e) => e.konto === fach.konto && (fachVon(e, faecher)?.id ?? "") === fach.id,
  );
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
    eintraege: useMemo(() => sichtbare(b, stand, fach), [b, stand, fach]),
    gewaehlt: useSpeicher(b.wahl),
  };
}
