import { lazy, Suspense, useEffect } from "react";
import { useSpeicher } from "../../grund/speicher";
import { nimmAbgelegte, offen } from "./betrachter";

// Loaded when somebody looks at a document for the first time.
const Betrachter = lazy(() => import("./Betrachter").then((m) => ({ default: m.Betrachter })));

/** Where documents open, over the view. Each window has it once. */
export function Betrachterplatz() {
  const quelle = useSpeicher(offen);
  useEffect(nimmAbgelegte, []);
  return (
    quelle && (
      <Suspense>
        <Betrachter quelle={quelle} />
      </Suspense>
    )
  );
}
