// Brings what was written to the program: one write after the other, over all windows.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { textAusHtml } from "../../grund/text";
import { fertig } from "../../teile/schreiben/fertig";
import type { Notiz } from "../../typen";
import { bleibendesKonto, kenneKonten } from "../../zustand/postfach";
import { taktBeiBedarf } from "../../zustand/takte";
import {
  abdruck,
  aendereZettel,
  eigene,
  hoere,
  istLeer,
  sageGesichert,
  zettel,
  zettelNamens,
  type Zettel,
} from "./zettel";

let reihe: Promise<unknown> = Promise.resolve();

/** No window saves while another one does: it has to hear first what is stored then. */
function nacheinander<T>(tu: () => Promise<T>): Promise<T> {
  if (navigator.locks) return navigator.locks.request("qd.notizen", tu) as Promise<T>;
  const ergebnis = reihe.then(tu);
  reihe = ergebnis.catch(() => undefined);
  return ergebnis;
}

/** The stored note. Lists end after 200; a search for the title finds older ones. */
async function hole(konto: string, passt: (n: Notiz) => boolean, titel: string): Promise<Notiz | undefined> {
  return (
    (await befehle.notizen({ suche: titel.trim() || null, konto })).find(passt) ??
    (titel.trim() ? (await befehle.notizen({ konto })).find(passt) : undefined)
  );
}

/** Another window has saved a moment ago, and this one may hear of it later than it gets its turn. */
const hoereZu = () => new Promise((weiter) => setTimeout(weiter, 100));

/** The stored note when it is neither what the text grew from nor what it says. */
async function fremdeFassung(z: Zettel): Promise<Notiz | undefined> {
  if (z.id === null || z.basis === null) return undefined;
  const da = await hole(z.konto, (n) => n.id === z.id, z.basis.split("\n")[0]!);
  if (!da) return undefined;
  const stand = abdruck(da);
  // A sync that began before our last save can bring an older version of our own.
  const bekannt = () =>
    stand === z.basis || stand === abdruck(z) || z.unterwegs?.includes(stand) || eigene.has(stand);
  if (!bekannt()) await hoereZu();
  return bekannt() ? undefined : da;
}

async function merke(schluessel: string): Promise<void> {
  // Or two windows make two notes of it.
  if (zettelNamens(schluessel)?.id === null) await hoereZu();
  let z = zettelNamens(schluessel);
  if (!z || z.konflikt || istLeer(z)) return;
  await kenneKonten();
  // A new one whose mailbox was removed meanwhile goes to another.
  if (z.id === null && bleibendesKonto(z.konto) !== z.konto)
    z = { ...z, konto: bleibendesKonto(z.konto), ordner: "" };
  const { konto, titel } = z;
  try {
    const fremd = await fremdeFassung(z);
    const vorher = zettelNamens(schluessel);
    // Thrown away while we looked.
    if (!vorher) return;
    if (fremd) {
      aendereZettel(schluessel, { konflikt: true, fehler: undefined });
      return;
    }
    const geschrieben = abdruck(z);
    eigene.add(geschrieben);
    aendereZettel(schluessel, { konto, unterwegs: [...(vorher.unterwegs ?? []), geschrieben] });
    const html = fertig(z.html).body.innerHTML;
    let id = await befehle.notiz_merken({
      id: z.id,
      titel,
      // The program takes a note without words for an empty one.
      text: textAusHtml(html) || (titel.trim() ? "" : "Bild"),
      html,
      konto,
      nurLokal: z.id === null && z.nurLokal,
      formular: z.id === null ? z.schluessel : null,
    });
    if (z.id === null && z.ordner) id = await befehle.notiz_ablegen({ id, ordner: z.ordner, konto });
    const aus = { titel, html: z.html };
    sageGesichert({ schluessel: z.schluessel, konto, alt: z.id, id, titel, html, aus });
  } catch (e) {
    aendereZettel(schluessel, { fehler: fehlertext(e) });
  }
}

// What was written while the note was stored follows it.
hoere((b) => {
  if (b.art !== "gesichert") return;
  const mehr = zettelNamens(b.was.schluessel);
  if (mehr) sichereBald(mehr.schluessel);
});

/** Saves that have not begun yet: whatever is written until then goes with them. */
const wartend = new Map<string, Promise<void>>();

export function sichere(schluessel: string): Promise<void> {
  clearTimeout(uhren.get(schluessel));
  uhren.delete(schluessel);
  let lauf = wartend.get(schluessel);
  if (!lauf && zettelNamens(schluessel)) {
    lauf = nacheinander(() => {
      wartend.delete(schluessel);
      return merke(schluessel);
    });
    wartend.set(schluessel, lauf);
  }
  return lauf ?? Promise.resolve();
}

const uhren = new Map<string, ReturnType<typeof setTimeout>>();

/** A second after the last key. */
export function sichereBald(schluessel: string): void {
  clearTimeout(uhren.get(schluessel));
  uhren.set(
    schluessel,
    setTimeout(() => void sichere(schluessel), 1000),
  );
}

const RUHE = 4000;
const PAUSE_NACH_FEHLER = 60_000;

/** For every window with notes and the main one: saves what a closed window or a killed program left behind. */
export function hueteZettel(): () => void {
  const versuche = new Map<string, number>();
  const raeumeAuf = async () => {
    for (const z of Object.values(zettel.lies())) {
      // Also when the clock was put back since.
      const ruht = Math.abs(Date.now() - z.seit) > RUHE;
      const wartet =
        z.fehler && performance.now() - (versuche.get(z.schluessel) ?? -Infinity) < PAUSE_NACH_FEHLER;
      if (!ruht || wartet || z.konflikt || istLeer(z)) continue;
      versuche.set(z.schluessel, performance.now());
      await sichere(z.schluessel);
    }
  };
  void raeumeAuf();
  return taktBeiBedarf(RUHE, zettel, () => Object.keys(zettel.lies()).length > 0, raeumeAuf);
}
