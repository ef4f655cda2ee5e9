import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { melde } from "../../teile/Meldungen";
import { ladeListe, liste, nimmHeraus, offen, zaehleNeu, type Bezug } from "./liste";
import { frischeTrefferAuf } from "./suche";

const zuletztGezogen = new Map<string, number>();
const ABSTAND = 2000;
const AUFSCHUB = 2500;

/** Fetches a folder anew, at most once every 2 s; a call in between is put off. */
async function zieheNach(ordner: string, konto: string): Promise<void> {
  const schluessel = `${konto}\n${ordner}`;
  if (Date.now() - (zuletztGezogen.get(schluessel) ?? 0) < ABSTAND) {
    await new Promise((weiter) => setTimeout(weiter, AUFSCHUB));
  }
  zuletztGezogen.set(schluessel, Date.now());
  await befehle.ordner_nachziehen({ ordner, konto });
}

/** The id that a message has at the provider after a move, once the job is through. */
async function neueKennung(marke: string): Promise<string | null> {
  for (let versuch = 0; versuch <= 10; versuch++) {
    if (versuch) await new Promise((weiter) => setTimeout(weiter, 1000));
    const { erledigt, kennung } = await befehle.auftrag_stand({ marke });
    if (erledigt && kennung) return kennung;
  }
  return null;
}

interface Angebot {
  text: string;
  marke: string;
  post: Bezug & { ordner: string };
}

const FRIST = 10_000;
// A message window closes after a move; the main window then offers to take it back.
const kanal = new BroadcastChannel("qd.rueckgaengig");

let letztes: (() => void) | null = null;

function zeigeAngebot({ text, marke, post }: Angebot): void {
  const tu = () => {
    if (letztes === zurueck) letztes = null;
    void macheRueckgaengig(marke, post);
  };
  const schliesse = melde(text, "gut", { tat: { text: "Rückgängig", tu }, dauerMs: FRIST });
  const zurueck = () => {
    schliesse();
    tu();
  };
  letztes = zurueck;
  setTimeout(() => letztes === zurueck && (letztes = null), FRIST);
}

/** Takes back the last move or deletion while its offer stands. */
export function nimmLetztesZurueck(): void {
  letztes?.();
}

export function bieteRueckgaengig(angebot: Angebot): void {
  if (new URLSearchParams(location.search).has("fenster")) kanal.postMessage(angebot);
  else zeigeAngebot(angebot);
}

export function nimmAngeboteAn(): () => void {
  kanal.onmessage = (e: MessageEvent<Angebot>) => {
    nimmHeraus(e.data.post);
    zeigeAngebot(e.data);
  };
  return () => void (kanal.onmessage = null);
}

/** Takes back a move or deletion: from the queue when it still waits there, else by moving back. */
async function macheRueckgaengig(marke: string, post: Bezug & { ordner: string }): Promise<void> {
  const { id, konto, ordner } = post;
  let schliesse: (() => void) | undefined;
  try {
    let zurueck: boolean;
    if (await befehle.auftrag_verwerfen({ marke })) {
      zurueck = await befehle.nachricht_zurueckholen({ id, konto });
      if (zurueck && liste.lies()?.ordner === ordner) offen.setze({ id, konto });
    } else {
      schliesse = melde("Die Nachricht wird zurückgeholt …", "gut", { dauerMs: 0 });
      const kennung = await neueKennung(marke);
      zurueck = kennung !== null;
      if (kennung !== null) {
        await befehle.verschieben({ id: kennung, konto, ziel: ordner });
        await zieheNach(ordner, konto);
      }
    }
    if (!zurueck) melde("Die Nachricht liess sich nicht zurückholen.", "fehler");
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
  schliesse?.();
  void ladeListe();
  frischeTrefferAuf();
  zaehleNeu(konto);
}
