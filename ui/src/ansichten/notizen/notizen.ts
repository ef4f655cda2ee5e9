import { befehle } from "../../befehle";
import { textAusHtml } from "../../grund/text";
import { benenneUm, schluessel } from "../ablage/aenderungen";
import { Bestand } from "../ablage/bestand";
import type { Fach } from "../ablage/fach";
import { istLeer, nameVon, zettel, type Notiz, type Zettel } from "./zettel";

const neuere = (a: Notiz, b: Notiz) => b.geaendertMs - a.geaendertMs;

const mitKonto = (konto: string) => (alle: Awaited<ReturnType<typeof befehle.notizen>>) =>
  alle.map((n): Notiz => ({ ...n, konto }));

/** The newest notes of an account, and those of the chosen folder, which may be older than all of them. */
async function neueste(konto: string): Promise<Notiz[]> {
  const fach = notizen.fach.lies();
  const ordner = fach?.konto === konto ? fach.id : "";
  const [alle, hier] = await Promise.all([
    befehle.notizen({ konto }),
    ordner ? befehle.notizen({ konto, ordner }) : [],
  ]);
  const da = new Set(alle.map((n) => n.id));
  // Somebody may have moved one that is being written: it stays the same note.
  for (const { id, konto: damals } of Object.values(zettel.lies()))
    if (id !== null && damals === konto && !da.has(id))
      for (const heute of await befehle.message_kennungen({ id, konto })) benenneUm({ konto, id }, heute);
  return mitKonto(konto)([...alle, ...hier.filter((n) => !da.has(n.id))]);
}

export const notizen: Bestand<Notiz> = new Bestand<Notiz>({
  eintraege: neueste,
  faecher: (konto) => befehle.notizordner({ konto }),
  nurNeueste: true,
  suche: (suche, konto) => befehle.notizen({ suche, konto }).then(mitKonto(konto)),
  vergleiche: neuere,
  name: (n) => n.titel || "Notiz ohne Titel",
});
notizen.fach.horche(() => void notizen.lade());

/** A note as the list shows it. */
export type Zeilennotiz = Notiz & {
  /** Its newest text couldn't be saved. */
  haengt?: boolean;
};

/**
 * The notes as they are being written, in every window and before the program knows them. `mitAllen` also shows
 * the written ones that are not among `eintraege`: no text may be without a place.
 */
export function mitZetteln(
  eintraege: readonly Notiz[],
  alle: Readonly<Record<string, Zettel>>,
  fach: Fach | null,
  mitAllen: boolean,
): readonly Zeilennotiz[] {
  const offene = new Map(Object.values(alle).map((z) => [nameVon(z), z]));
  if (!offene.size) return eintraege;
  const geschrieben = (z: Zettel) => ({
    titel: z.titel,
    html: z.html,
    text: textAusHtml(z.html),
    geaendertMs: z.seit,
    haengt: Boolean(z.fehler),
  });
  const bekannte = eintraege.map((n): Zeilennotiz => {
    const z = offene.get(schluessel(n));
    offene.delete(schluessel(n));
    // What the mailbox has may have been changed there since.
    return z && !(z.gesichert && n.geaendertMs > z.seit) ? { ...n, ...geschrieben(z) } : n;
  });
  const hierher = ({ konto, ordner }: Zettel) =>
    !fach || (fach.konto === konto && (ordner ? ordner === fach.id : fach.standard || !fach.id));
  const weitere = mitAllen ? [...offene.values()].filter((z) => !istLeer(z) && hierher(z)) : [];
  return [
    ...weitere.map((z) => ({
      id: z.id ?? z.schluessel,
      konto: z.konto,
      ordner: z.ordner,
      nurHier: z.nurLokal,
      erstelltMs: z.seit,
      ...geschrieben(z),
    })),
    ...bekannte,
  ].toSorted(neuere);
}
