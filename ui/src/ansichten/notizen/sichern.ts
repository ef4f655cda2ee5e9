// Brings what was written to the mailbox, a second after the last key.

import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { textAusHtml } from "../../grund/text";
import { fertig } from "../../teile/schreiben/fertig";
import { bleibendesKonto, kenneKonten } from "../../zustand/postfach";
import { benenneUm } from "../ablage/aenderungen";
import { notizen } from "./notizen";
import { aendere, horcheFremdes, istLeer, ohneBilder, schliesseAb, zettel } from "./zettel";

const NACH_FEHLER = 60_000;
/** So long the window has that somebody writes in. Then another one may see to it. */
const FREMDES = 4000;

const uhren = new Map<string, ReturnType<typeof setTimeout>>();

/** Once nobody has written there for so long, in milliseconds. */
export function sichereBald(name: string, nach = 1000, gehtZu = false): void {
  clearTimeout(uhren.get(name));
  uhren.set(
    name,
    setTimeout(() => void sichere(name, gehtZu), nach),
  );
}

/** Two windows would find each other's version at the mailbox, and take it for somebody else's. */
const nacheinander = async (tu: () => Promise<void>): Promise<void> =>
  navigator.locks ? navigator.locks.request("qd.notizen", tu) : tu();

/** `gehtZu`: nobody writes there any more. */
export function sichere(name: string, gehtZu = false): Promise<void> {
  clearTimeout(uhren.get(name));
  return nacheinander(() => speichere(name, gehtZu));
}

async function speichere(name: string, gehtZu: boolean): Promise<void> {
  await kenneKonten();
  const z = zettel.lies()[name];
  if (!z || istLeer(z)) return;
  if (!z.gesichert) {
    const { id, titel } = z;
    let { vorher } = z;
    const html = fertig(z.html).body.innerHTML;
    const danach = { titel, html: ohneBilder(html) };
    // A new one whose mailbox was removed meanwhile goes to another.
    const konto = id === null ? bleibendesKonto(z.konto) : z.konto;
    try {
      // The program does this also when it is killed meanwhile. What is written then has grown from it.
      await aendere(name, (jetzt) => {
        vorher = jetzt?.vorher ?? null; // the program corrects it when an earlier run's saving was refused
        return jetzt && { ...jetzt, vorher: danach };
      });
      const neu = await befehle.notiz_merken({
        id,
        titel,
        // The program takes a note without words for an empty one.
        text: textAusHtml(html) || (titel.trim() ? "" : "Bild"),
        html,
        konto,
        nurLokal: id === null && z.nurLokal,
        ordner: id === null && konto === z.konto && z.ordner ? z.ordner : null,
        formular: name,
        vorher,
      });
      benenneUm({ konto, id: id ?? name }, neu);
      await aendere(name, (jetzt) => {
        const gesichert = jetzt?.titel === titel && jetzt.html === z.html;
        return (
          jetzt && {
            ...jetzt,
            id: neu,
            konto,
            vorher: danach,
            seit: Date.now(),
            gesichert,
            fehler: undefined,
          }
        );
      });
    } catch (e) {
      sichereBald(name, NACH_FEHLER);
      return aendere(name, (jetzt) => {
        // … or has corrected it meanwhile.
        const noch = JSON.stringify(jetzt?.vorher) === JSON.stringify(danach);
        return jetzt && { ...jetzt, vorher: noch ? vorher : jetzt.vorher, fehler: fehlertext(e) };
      });
    }
  }
  if (!zettel.lies()[name]?.gesichert) return sichereBald(name);
  if (!gehtZu) return;
  await notizen.lade();
  await schliesseAb(name);
}

/** For every window with notes and the main one: saves what a closed window or a killed program left behind. */
export function hueteZettel(): () => void {
  void horcheFremdes((name, frueher) => sichereBald(name, FREMDES, frueher));
  return () => uhren.forEach(clearTimeout);
}
