// What today still brings, for the number at the calendar's symbol.

import { useEffect } from "react";
import { speicher, useSpeicher } from "../../grund/speicher";
import { einzeln } from "../../neues";
import type { Termin } from "../../typen";
import { bestand } from "../../zustand/bestand";
import { postfaecher } from "../../zustand/postfach";
import { useJetzt } from "./jetzt";
import { ausgeblendet } from "./sichtbar";
import { heute, istVorbei, tagVon } from "./tage";
import { findetStatt, holeTermine, termineZwischen } from "./termine";

const heutige = speicher<ReadonlyMap<string, readonly Termin[]>>(new Map());

const lade = einzeln(async () => {
  const tag = heute();
  const konten = postfaecher.lies().konten ?? [];
  heutige.setze(
    new Map(
      await Promise.all(
        konten.map(async ({ adresse }) => [adresse, await holeTermine(adresse, tag, tag + 1)] as const),
      ),
    ),
  );
});

export function useAnstehende(): number {
  const bloecke = useSpeicher(heutige);
  const aus = useSpeicher(ausgeblendet);
  const jetzt = useJetzt();
  // They change when the other numbers do.
  useEffect(() => bestand.horche(lade), []);
  const tag = tagVon(jetzt);
  return termineZwischen({ bloecke, aenderungen: [], geladen: true }, tag, tag, aus).filter(
    (t) => findetStatt(t) && !istVorbei(t, jetzt),
  ).length;
}
