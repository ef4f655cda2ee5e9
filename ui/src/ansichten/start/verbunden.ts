import { speicher } from "../../grund/speicher";
import { ladeAlleOrdner, ladeKonten } from "../../zustand/postfach";
import { gleicheNeuesAb } from "../../zustand/takte";

/** How long mail stays on this machine; 0 keeps everything. */
export const AUFBEWAHRUNG = [
  [30, "30 Tage"],
  [90, "90 Tage"],
  [365, "1 Jahr"],
  [0, "Alles behalten"],
] as const;

/** Whether the settings show the form for one more account; it is still there for who comes back. */
export const weiteresPostfach = speicher(false);

/** After an account was added: show its folders and fetch all that it holds at once. */
export async function nachVerbinden(): Promise<void> {
  weiteresPostfach.setze(false);
  await ladeKonten();
  await ladeAlleOrdner();
  void gleicheNeuesAb();
}
