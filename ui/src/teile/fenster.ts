import { befehle } from "../befehle";
import { merke } from "../grund/getipptes";
import { absatzHtml, klartext } from "../grund/text";
import type { Entwurf } from "../typen";
import { arbeitskonto, kenneKonten } from "../zustand/postfach";
import { meldeFehler } from "./Meldungen";

type Fensterart = "mail" | "verfassen" | "bearbeiten" | "notizen";

let haltende = 0;

/** The program keeps each key until the returned function is called. `um`: -1 lets them through for so long. */
export function halteTasten(um: 1 | -1 = 1): () => void {
  const zaehle = (mehr: number) =>
    document.documentElement.toggleAttribute("data-oeffnet", (haltende += mehr) > 0);
  zaehle(um);
  return () => void zaehle(-um);
}

/**
 * Whoever opens or closes a window types on at once: from the press on the program keeps each key for the next one, until
 * the page has done it. Whatever has to be found out before that belongs in here, too.
 */
export async function mitDenTasten<T>(oeffne: () => Promise<T>): Promise<T> {
  const gib = halteTasten();
  try {
    return await oeffne();
  } finally {
    gib();
  }
}

export async function oeffneFenster(art: Fensterart, titel: string, angaben: Record<string, string | null>) {
  const abfrage = new URLSearchParams({ fenster: art });
  for (const [name, wert] of Object.entries(angaben)) if (wert) abfrage.set(name, wert);
  // %20, not "+": not every reader of the address knows the form encoding.
  const pfad = `index.html?${abfrage.toString().replaceAll("+", "%20")}`;
  await mitDenTasten(() => befehle.fenster_oeffnen({ pfad, titel, art }));
}

export function oeffneNachricht(id: string, konto: string, betreff: string): void {
  oeffneFenster("mail", betreff || "(ohne Betreff)", { id, konto }).catch((e: unknown) => meldeFehler(e));
}

/** Letters whose window isn't open yet: who asks for the same once more means that one. */
const kommende = new Map<string, Promise<boolean>>();

/** A window that closes before what it opens is there takes along what was typed for it. */
export const allesOffen = () => Promise.allSettled(kommende.values());

/**
 * Opens a compose window. A draft that names a message (`mailId`) but has neither
 * recipients nor text gets its start content in that window, so that it opens at once.
 * False when there is no window; the user has been told why.
 */
export function verfasse(angaben: Partial<Entwurf>): Promise<boolean> {
  const was = JSON.stringify(angaben);
  const kommt =
    kommende.get(was) ?? mitDenTasten(() => oeffneBrief(angaben)).finally(() => kommende.delete(was));
  kommende.set(was, kommt);
  return kommt;
}

async function oeffneBrief(angaben: Partial<Entwurf>): Promise<boolean> {
  if (!angaben.konto) await kenneKonten(); // nothing is sent from one that was removed
  const entwurf: Entwurf = {
    an: "",
    cc: "",
    bcc: "",
    betreff: "",
    html: "",
    mailId: "",
    konto: arbeitskonto(),
    modus: "neu",
    seit: Date.now(),
    ...angaben,
  };
  const token = crypto.randomUUID();
  try {
    const gemerkt = merke(`brief/${token}`, entwurf);
    await oeffneFenster("verfassen", entwurf.betreff || "Neue Nachricht", { token });
    await gemerkt;
    return true;
  } catch (e) {
    void merke(`brief/${token}`, null);
    meldeFehler(e);
    return false;
  }
}

/** What a mail address with its extras ("mailto:a@b.example?subject=x") asks to be written. */
function briefAus(url: string): Partial<Entwurf> {
  const [an = "", abfrage] = url.slice("mailto:".length).split("?", 2);
  const angaben = new URLSearchParams(abfrage?.replaceAll("+", "%2B"));
  const lies = (name: string) => angaben.get(name) ?? "";
  return {
    an: klartext(an),
    cc: lies("cc"),
    betreff: lies("subject"),
    html: lies("body") && absatzHtml(lies("body")),
  };
}

/** Every link of the program goes this way; the program refuses addresses with quotation marks. */
export function oeffneLink(url: string): void {
  if (/^mailto:/i.test(url)) return void verfasse(briefAus(url));
  befehle
    .link_oeffnen({ url: url.replaceAll("'", "%27").replaceAll('"', "%22") })
    .catch((e: unknown) => meldeFehler(e));
}
