import { Ablehnung } from "../aufruf";
import { befehle } from "../befehle";
import { vergeht } from "./gruende";

export const ABSTAND = 10_000;

/**
 * Calls once the server answers again that a command failed for; never after a failure that doesn't pass by itself.
 * Returns the way to forget it. `zuerst`: how long until the server is asked for the first time.
 */
export function sobaldErreichbar(fehler: unknown, tu: () => void, zuerst = ABSTAND): () => void {
  if (!(fehler instanceof Ablehnung) || !vergeht(fehler.klage)) return () => undefined;
  let vergessen = false;
  const schau = async () => {
    const da = await befehle.erreichbar({ konto: fehler.konto }).catch(() => false);
    if (vergessen) return;
    if (da) tu();
    else uhr = setTimeout(schau, ABSTAND);
  };
  let uhr = setTimeout(schau, zuerst);
  return () => {
    vergessen = true;
    clearTimeout(uhr);
  };
}
