import { befehle } from "../../befehle";
import type { Kontoangabe } from "../../typen";

/** A shared mailbox is read by others, too. Only in its own mail does it stand for the user. */
export function ohneGeteilte(
  eigene: readonly string[],
  konten: readonly Pick<Kontoangabe, "adresse" | "geteilt">[],
  konto: string,
): string[] {
  const geteilt = konten.filter((k) => k.geteilt && k.adresse !== konto);
  return eigene.filter((a) => !geteilt.some((k) => k.adresse.toLowerCase() === a.toLowerCase()));
}

/** The addresses that stand for the user in the mail of this mailbox. */
export async function meineAdressen(konto: string): Promise<string[]> {
  const [eigene, konten] = await Promise.all([befehle.eigene_adressen(), befehle.konten()]);
  return ohneGeteilte(eigene, konten, konto);
}
