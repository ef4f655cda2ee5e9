import { useEffect } from "react";
import { befehle } from "../../befehle";
import { speicher, useSpeicher } from "../../grund/speicher";
import { postfaecher } from "../../zustand/postfach";
import { beiAenderung } from "../../zustand/takte";

const anzahl = speicher(0);

async function zaehle(): Promise<void> {
  const konten = postfaecher.lies().konten ?? [];
  const je = await Promise.all(konten.map((k) => befehle.bestand({ konto: k.adresse })));
  anzahl.setze(je.reduce((summe, b) => summe + b.aufgabenUeberfaellig, 0));
}

/** The tasks of all accounts that are due: late ones and those of today, whose date lies at midnight. */
export function useFaellige(): number {
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  useEffect(() => {
    const lade = () => void zaehle().catch(() => undefined);
    lade();
    return beiAenderung(lade);
  }, [konten]);
  return useSpeicher(anzahl);
}
