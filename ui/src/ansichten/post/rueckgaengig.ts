import { befehle } from "../../befehle";
import { speicher } from "../../grund/speicher";
import { meldeFehler } from "../../teile/Meldungen";
import { bieteRueckweg } from "../../teile/zurueck";
import type { Ordner } from "../../typen";
import { weg } from "../../zustand/weg";
import { ladeListe, mitAenderung, nimmHeraus, zaehleNeu } from "./liste";
import { liste, offen, type Bezug } from "./stand";
import { frischeTrefferAuf } from "./suche";

/** A move or deletion that can be taken back. */
interface Tat {
  was: "geloescht" | "verschoben";
  /** The name of the folder that it went to. */
  ziel: string;
  post: Bezug & { ordner: string };
  /** It was being read, and is again afterwards. Opening any other would mark it as read. */
  offen: boolean;
}

export interface Schritt extends Tat {
  /** Of its job. Empty when there is none, since the program has refused or had nothing to do. */
  marke: Promise<string>;
  /** Shows the message where it was. */
  setzeEin: () => void;
}

const FRIST = 10_000;
// A message window closes after a move; the main window then offers to take it back.
const kanal = new BroadcastChannel("qd.rueckgaengig");

/** What the user did, the newest last. Strg+Z goes back through all of it. */
let schritte: readonly Schritt[] = [];
/** The steps of the last moments, for the bar that offers to take back the newest. */
export const frische = speicher<readonly Schritt[]>([]);
let uhr: ReturnType<typeof setTimeout> | undefined;

/** Strg+Z may come before the program has answered, and the answers in any order. */
async function merke(schritt: Schritt): Promise<void> {
  schritte = [...schritte, schritt];
  bieteRueckweg(
    () => nimmZurueck(schritt),
    () => weg.lies().id === "mail" && schritte.includes(schritt),
  );
  const getan = await schritt.marke;
  if (!schritte.includes(schritt)) return;
  if (!getan) return void (schritte = schritte.filter((s) => s !== schritt));
  frische.setze((alle) => schritte.filter((s) => s === schritt || alle.includes(s)));
  clearTimeout(uhr);
  uhr = setTimeout(vergissFrische, FRIST);
}

export function vergissFrische(): void {
  frische.setze([]);
}

/** What was in an emptied folder comes back from nowhere. */
export function vergissGeleertes({ konto, name, role }: Ordner): void {
  const bleibt = ({ was, ziel, post }: Schritt) =>
    post.konto !== konto || (was === "geloescht" ? role !== "trash" : ziel !== name);
  schritte = schritte.filter(bleibt);
  frische.setze((alle) => alle.filter(bleibt));
}

export function nimmZurueck(schritt: Schritt): Promise<void> {
  schritte = schritte.filter((s) => s !== schritt);
  frische.setze((alle) => alle.filter((s) => s !== schritt));
  return macheRueckgaengig(schritt);
}

/** Ends when all that was taken back is where it was. Whoever deletes it once more does so after that. */
let rueckkehr: Promise<unknown> = Promise.resolve();
export const nachRueckkehr = <T>(tu: () => Promise<T>): Promise<T> => rueckkehr.then(tu);

export async function bieteRueckgaengig(schritt: Schritt): Promise<void> {
  if (!new URLSearchParams(location.search).has("fenster")) return merke(schritt);
  const { was, ziel, post } = schritt;
  const marke = await schritt.marke;
  if (marke) kanal.postMessage({ was, ziel, post, marke });
}

export function nimmAngeboteAn(): () => void {
  kanal.onmessage = ({ data: { marke, ...tat } }: MessageEvent<Omit<Tat, "offen"> & { marke: string }>) => {
    const warOffen = offen.lies()?.id === tat.post.id;
    const setzeEin = nimmHeraus(tat.post, true);
    void merke({ ...tat, offen: warOffen, marke: Promise.resolve(marke), setzeEin });
  };
  return () => void (kanal.onmessage = null);
}

/** Calls the job back. When the server has it already, the message goes the same way back. */
async function macheRueckgaengig({ marke, post, offen: warOffen, setzeEin }: Schritt): Promise<void> {
  const { id, konto, ordner } = post;
  const zurueck = mitAenderung(() =>
    nachRueckkehr(async () => {
      const auftrag = await marke;
      if (auftrag && !(await befehle.auftrag_verwerfen({ marke: auftrag })))
        await befehle.verschieben({ id, konto, ziel: ordner });
    }),
  );
  rueckkehr = zurueck.catch(() => undefined);
  // At once: the next keys are for what is there then, and not for the message that comes back.
  setzeEin();
  const da = liste.lies();
  if (warOffen && da?.ordner === ordner && da.konto === konto) offen.setze({ id, konto });
  await zurueck.catch(meldeFehler);
  void ladeListe();
  frischeTrefferAuf();
  zaehleNeu(konto);
}
