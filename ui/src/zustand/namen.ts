// The names that go with addresses: own mail often knows its recipients by their bare addresses only.

import { useEffect } from "react";
import { befehle } from "../befehle";
import { speicher, useSpeicher } from "../grund/speicher";

const FRISCH_MS = 60_000;

const namen = speicher<ReadonlyMap<string, string>>(new Map());
let geladen = -Infinity;

async function lade(): Promise<void> {
  if (performance.now() - geladen < FRISCH_MS) return;
  geladen = performance.now();
  const alle = await befehle.adressen();
  namen.setze(
    new Map(alle.flatMap(({ name, email }) => (name ? [[email.toLowerCase(), name] as const] : []))),
  );
}

/** Answers the name of an address, once it is known. */
export function useNamen(): (email: string) => string | undefined {
  const bekannt = useSpeicher(namen);
  useEffect(() => void lade().catch(() => undefined), []);
  return (email) => bekannt.get(email.toLowerCase());
}
