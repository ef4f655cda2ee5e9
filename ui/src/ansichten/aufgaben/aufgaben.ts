import { Ablehnung, nicht } from "../../aufruf";
import { befehle } from "../../befehle";
import type { Aktionen } from "../../teile/aktionen";
import { oeffneNachricht } from "../../teile/fenster";
import { TAG_MS } from "../../grund/zeit";
import { formularplatz, geladen } from "../../grund/getipptes";
import { speicher } from "../../grund/speicher";
import { vorhaben } from "../../grund/vorhaben";
import { frage } from "../../teile/Dialog";
import { melde, meldeFehler, vergissFehler } from "../../teile/Meldungen";
import type { Aufgabe } from "../../typen";
import { bleibendesKonto, istWeg, kenneKonten } from "../../zustand/postfach";
import { holeNachFehlschlag } from "../../zustand/takte";
import { schluessel } from "../ablage/aenderungen";
import { Bestand } from "../ablage/bestand";
import type { Fachart } from "../ablage/faecher";
import { fristAus, heute } from "../../grund/frist";
import { holeListe } from "../../grund/platz";
import { GRUPPEN, gruppeVon, type Gruppe } from "./frist";

const nachTitel = new Intl.Collator("de", { numeric: true });
/** Ids change when the provider names an entry: without the titles, what is due on one day would change places. */
const frueher = (a: Aufgabe, b: Aufgabe) =>
  Number(a.erledigt) - Number(b.erledigt) ||
  (a.faelligMs ?? Infinity) - (b.faelligMs ?? Infinity) ||
  nachTitel.compare(a.titel, b.titel);

export const aufgaben = new Bestand<Aufgabe>({
  eintraege: (konto) => befehle.aufgaben({ nurOffene: false, konto }),
  faecher: (konto) => befehle.aufgabenordner({ konto }),
  vergleiche: frueher,
  name: (a) => a.titel,
});

export const aufgabenordner: Fachart<Aufgabe> = {
  bestand: aufgaben,
  name: "Aufgabenordner",
  alle: "Alle Aufgaben",
  symbol: "check-square",
  ablegen: (a, fach) =>
    aufgaben.schreibe(a, { ordner: fach.id }, (id) =>
      befehle.aufgabe_ablegen({ id, ordner: fach.id, konto: a.konto }),
    ),
  legeAn: (konto, name) => befehle.aufgabenordner_anlegen({ name, konto }),
  entferne: (fach) => befehle.aufgabenordner_entfernen({ id: fach.id, konto: fach.konto }),
};

export interface Ueberschrift {
  gruppe: Gruppe;
  name: string;
  anzahl: number;
}

/** By their keys, the tasks that stand where they were before they were ticked off, or opened again. */
export type Bleibende = ReadonlyMap<string, Pick<Aufgabe, "erledigt">>;

/** The tasks below the headings of their groups. */
export function gruppiert(
  alle: readonly Aufgabe[],
  ab = heute(),
  bleibende: Bleibende = new Map(),
): (Aufgabe | Ueberschrift)[] {
  const plaetze = alle
    .map((a) => ({ a, platz: { ...a, ...bleibende.get(schluessel(a)) } }))
    .toSorted((x, y) => frueher(x.platz, y.platz));
  return GRUPPEN.flatMap(([gruppe, name]) => {
    const darin = plaetze.flatMap(({ a, platz }) => (gruppeVon(platz, ab) === gruppe ? [a] : []));
    return darin.length ? [{ gruppe, name, anzahl: darin.length }, ...darin] : [];
  });
}

type Auftrag = Parameters<typeof befehle.aufgabe_merken>[0] & { formular: string };

const unterwegs = vorhaben<Auftrag>("aufgabe");

const dieseIst = ({ titel }: Auftrag) => `„${titel}“ ist`;

const vergiss = ({ formular }: Auftrag) => void unterwegs.sichere(formular, null);

/**
 * Saves what the user typed, and keeps it until that is done. Whoever calls sees to what could not be saved. Nothing is
 * waited for before: what follows about the same task must not overtake it.
 */
async function merke(auftrag: Auftrag): Promise<string> {
  void unterwegs.sichere(auftrag.formular, auftrag);
  const id = await befehle.aufgabe_merken(auftrag);
  vergiss(auftrag);
  vergissFehler(dieseIst(auftrag));
  return id;
}

/** Says that it isn't saved, and keeps it until the user has it saved after all or does without. */
function bieteAn(auftrag: Auftrag, fehler?: unknown): void {
  // What was typed for one that is gone can still become a new one. Its mailbox may be connected again by then.
  const verschwunden = () => Boolean(auftrag.id) && istWeg(fehler, auftrag.konto ?? "");
  void unterwegs.sichere(auftrag.formular, auftrag);
  const was = `${dieseIst(auftrag)} ${nicht(fehler)} gespeichert.`;
  const wege = {
    tat: {
      text: verschwunden() ? "Neu anlegen" : "Noch einmal",
      tu: () => hole(verschwunden() ? { ...auftrag, id: null, vorher: null } : auftrag),
    },
    verzichte: () => vergiss(auftrag),
  };
  if (fehler) meldeFehler(fehler, was, wege);
  else melde(was, "fehler", wege);
}

/** A new one whose mailbox was removed meanwhile goes to another. */
async function mitZiel(auftrag: Auftrag): Promise<Auftrag> {
  await kenneKonten();
  const konto = bleibendesKonto(auftrag.konto ?? "");
  return auftrag.id || konto === auftrag.konto ? auftrag : { ...auftrag, konto, ordner: null };
}

function hole(auftrag: Auftrag): void {
  mitZiel(auftrag)
    .then(merke)
    .then(aufgaben.lade, (e: unknown) => bieteAn(auftrag, e));
}

/**
 * For the main window: saves what the program hadn't been told to yet. What it was refused when no window heard of it
 * is the user's to decide: others may have changed the task since.
 */
export const hueteAufgaben = () =>
  unterwegs.uebernimm((auftrag, _, klage) => {
    if (!klage) return hole(auftrag);
    void geladen.then(() => {
      titelzeile.setze((t) => (t?.nummer === auftrag.formular ? null : t));
      bieteAn(auftrag, new Ablehnung(klage));
    });
  });

/** Changes some fields; the others stay as the provider has them. `nummer`: of what was typed for it. */
export function aendere(
  a: Aufgabe,
  neu: Partial<Pick<Aufgabe, "titel" | "faelligMs" | "erledigt">>,
  nummer: string = crypto.randomUUID(),
): Promise<boolean> {
  const { titel, faelligMs, erledigt } = aufgaben.finde(schluessel(a)) ?? a;
  const vorher = { titel, faelligMs, erledigt };
  return aufgaben.schreibe(a, neu, async (id) => {
    const angaben = { ...vorher, ...neu, konto: a.konto };
    if (neu.titel === undefined) return befehle.aufgabe_merken({ ...angaben, id, vorher });
    const auftrag = { ...angaben, formular: nummer };
    try {
      return await merke({ ...auftrag, id, vorher });
    } catch (e) {
      if (!istWeg(e, a.konto)) {
        vergiss(auftrag);
        throw e;
      }
      bieteAn({ ...auftrag, id, ordner: a.ordner || null }, e);
      void holeNachFehlschlag(e, a.konto);
      return id;
    }
  });
}

export const NEUE_AUFGABE = "qd-neue-aufgabe";

/** What stands in the line for a new task because it couldn't be saved. */
let zurueckgekommen: Auftrag | null = null;

/** Puts the cursor into the line for a new task. */
export function beginneAufgabe(): void {
  holeListe();
  document.getElementById(NEUE_AUFGABE)?.focus();
  waehleZurueckgekommenes();
}

/** Whoever calls for a new one has done with the one in the line, unless that was refused. */
export function neueAufgabe(): void {
  const feld = document.getElementById(NEUE_AUFGABE) as HTMLInputElement | null;
  if (!zurueckgekommen) feld?.form?.requestSubmit();
  beginneAufgabe();
}

/** So that the next task is typed over it, not behind it. */
function waehleZurueckgekommenes(): void {
  const feld = document.activeElement;
  if (zurueckgekommen && feld?.id === NEUE_AUFGABE) (feld as HTMLInputElement).select();
}

interface Ziel {
  konto: string;
  /** "" is the default one. */
  ordner: string;
}

export interface NeueZeile {
  /** Tells the program that it is the same task when it is saved again. */
  nummer: string;
  titel: string;
  faelligMs: number | null;
  /** The list in which it was typed. */
  ziel?: Ziel;
}

export const leereZeile = (): NeueZeile => ({ nummer: crypto.randomUUID(), titel: "", faelligMs: null });

/** What stands in the line for a new task. */
export const zeile = formularplatz("aufgabe", leereZeile(), ({ titel }) => titel !== "");

/**
 * Where the task in the line goes while the list `hier` is shown. Others may read in that one: what was typed for one
 * mailbox stays meant for it.
 */
export function zielVon({ titel, ziel }: NeueZeile, hier: Ziel): Ziel {
  const konto = titel && ziel ? bleibendesKonto(ziel.konto) : hier.konto;
  return konto === hier.konto ? hier : { konto, ordner: konto === ziel!.konto ? ziel!.ordner : "" };
}

/** `eingefuegt`: what was typed or pasted last, while the list `hier` is shown. */
export function schreibeZeile(titel: string, eingefuegt: string | null, hier: Ziel): void {
  const alte = zurueckgekommen;
  zurueckgekommen = null;
  if (alte && titel === eingefuegt) {
    bieteAn(alte);
    zeile.setze({ ...leereZeile(), titel, ziel: hier });
  } else {
    zeile.setze((z) => ({ ...z, titel, ziel: zielVon(z, hier) }));
  }
}

/** The title that is being written, and of which task (`kennung`). */
export const titelzeile = formularplatz<{ aufgabe: string; text: string; nummer: string } | null>(
  "titel",
  null,
  Boolean,
);
void geladen.then(() => {
  const schreibt = titelzeile.lies();
  if (schreibt) aufgaben.wahl.setze(schreibt.aufgabe);
});

/** The `schluessel` of the task that was entered last. */
export const angelegt = speicher<string | null>(null);

export async function lege(neu: NeueZeile, { konto, ordner }: Ziel): Promise<void> {
  const { nummer, titel, faelligMs } = neu;
  zurueckgekommen = null;
  const aufgabe = { titel, faelligMs, erledigt: false, konto };
  const auftrag = { ...aufgabe, ordner: ordner || null, formular: nummer };
  const id = `neu:${nummer}`;
  angelegt.setze(schluessel({ konto, id }));
  if (
    await aufgaben.lege(
      { ...aufgabe, id, quelle: null, quelleKonto: konto, ordner, nurHier: false },
      merke(auftrag),
    )
  )
    return;
  // Typed words come back when the program refuses them.
  if (zeile.lies().titel) return bieteAn(auftrag);
  zeile.setze(neu);
  vergiss(auftrag);
  zurueckgekommen = auftrag;
  requestAnimationFrame(waehleZurueckgekommenes);
}

/** What is said of each task that was ticked off: it goes when that is no longer so. */
const gesagt = new Map<string, () => void>();

/** Ticks it off or opens it again. */
export async function hakeAb(a: Aufgabe): Promise<void> {
  const erledigt = !a.erledigt;
  gesagt.get(schluessel(a))?.();
  const gut = aendere(a, { erledigt });
  if (!erledigt) return void (await gut);
  const nimmWeg = melde(`„${a.titel}“ ist erledigt.`, "gut", {
    // One that repeats may stand for the next time by now.
    zurueck: () => void aendere(a, { erledigt: false, faelligMs: a.faelligMs }),
  });
  gesagt.set(schluessel(a), nimmWeg);
  if (!(await gut)) nimmWeg();
}

async function entferne(a: Aufgabe): Promise<void> {
  const antwort = await frage({ titel: `„${a.titel}“ löschen?`, ja: "Aufgabe löschen", gefahr: true });
  if (antwort !== "ja") return;
  await aufgaben.schreibe(a, null, async (id) => {
    if (!(await befehle.aufgabe_loeschen({ id, konto: a.konto })))
      melde("Diese Aufgabe ist hier nicht bekannt.");
  });
}

export const AUFGABENAKTIONEN: Aktionen<Aufgabe> = [
  {
    name: "erledigt",
    text: (a) => (a.erledigt ? "Wieder offen" : "Erledigt"),
    symbol: (a) => (a.erledigt ? "circle" : "check-circle"),
    taste: "Leertaste",
    tu: hakeAb,
  },
  {
    name: "quelle",
    text: "Nachricht öffnen",
    symbol: "envelope-simple",
    geht: (a) => Boolean(a.quelle),
    tu: (a) => oeffneNachricht(a.quelle!, a.quelleKonto, a.titel),
  },
  "trenner",
  { name: "heute", text: "Heute fällig", symbol: "sun", tu: (a) => aendere(a, { faelligMs: heute() }) },
  {
    name: "morgen",
    text: "Morgen fällig",
    symbol: "sun-horizon",
    tu: (a) => aendere(a, { faelligMs: heute() + TAG_MS }),
  },
  {
    name: "woche",
    text: "Nächste Woche fällig",
    symbol: "calendar-blank",
    tu: (a) => aendere(a, { faelligMs: fristAus("nächste woche") }),
  },
  {
    name: "keine",
    text: "Keine Frist",
    symbol: "calendar-x",
    geht: (a) => a.faelligMs !== null,
    tu: (a) => aendere(a, { faelligMs: null }),
  },
  "trenner",
  { name: "entfernen", text: "Löschen …", symbol: "trash", taste: "Entf", gefahr: true, tu: entferne },
];
