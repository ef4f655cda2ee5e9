import { befehle } from "../../befehle";
import { menueAus, type Aktionen } from "../../teile/aktionen";
import { oeffneFenster } from "../../teile/fenster";
import { speicher } from "../../grund/speicher";
import { frage } from "../../teile/Dialog";
import type { Menueeintrag } from "../../teile/Menue";
import { melde, meldeFehler } from "../../teile/Meldungen";
import type { Bearbeitung, Editorangaben } from "../../typenDienste";
import { arbeitskonto } from "../../zustand/postfach";

/** The editor's package stays the same until the program starts again. */
export const editor = speicher<Editorangaben | null>(null);
let geladen: Promise<void> | null = null;

const editorDa = () => (geladen ??= befehle.plugin_editor().then(editor.setze, () => void (geladen = null)));

export function ladeEditor(): void {
  void editorDa();
}

export function bearbeitbar(name: string): boolean {
  const endung = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  return name.includes(".") && Boolean(editor.lies()?.endungen.includes(endung));
}

/** The menu of a file. It comes once it is known whether the file can be edited. */
export function dateimenue<T>(aktionen: Aktionen<T>, datei: T): Menueeintrag[] | Promise<Menueeintrag[]> {
  return editor.lies() ? menueAus(aktionen, datei) : editorDa().then(() => menueAus(aktionen, datei));
}

const sperre = (was: string) => `qd.bearbeiten.${was}`;

/** Keeps the document for this window until it closes: of two windows the later save would undo the other's. */
export function belege(was: string): void {
  void navigator.locks?.request(sperre(was), () => new Promise(() => {}));
}

async function istBelegt(namen: readonly string[]): Promise<boolean> {
  const belegt = await navigator.locks?.query();
  return Boolean(belegt?.held?.some((s) => s.name && namen.includes(s.name)));
}

// A window that is just coming up holds nothing yet.
const kommende = new Set<string>();

/** Runs `oeffne` unless another window has the document; false then. */
async function alsEinziges(namen: string[], oeffne: () => Promise<void>): Promise<boolean> {
  if (namen.some((n) => kommende.has(n))) return false;
  namen.forEach((n) => kommende.add(n));
  try {
    if (await istBelegt(namen)) return false;
    await oeffne();
    for (let i = 0; i < 50 && !(await istBelegt(namen.slice(-1))); i++)
      await new Promise((weiter) => setTimeout(weiter, 100));
    return true;
  } finally {
    namen.forEach((n) => kommende.delete(n));
  }
}

/** Opens the window for a document that `beginne` gives to the editor. */
export async function bearbeite(beginne: () => Promise<Bearbeitung>): Promise<void> {
  try {
    const { schluessel, name, quelle, gespeichert, konto } = await beginne();
    const namen = [schluessel, ...(quelle ? [quelle] : [])].map(sperre);
    const angaben = { schluessel, konto: konto ?? arbeitskonto() };
    if (await alsEinziges(namen, () => oeffneFenster("bearbeiten", name, angaben))) return;
    if (!gespeichert) await befehle.bearbeitung_verwerfen({ schluessel });
    melde(`„${name}“ ist schon in einem eigenen Fenster offen.`);
  } catch (e) {
    meldeFehler(e);
  }
}

/** Discards what another window than this one has edited, unless it is open there: nothing more could be saved. */
export async function verwirfUnabgelegtes(b: Bearbeitung): Promise<void> {
  if (await istBelegt([sperre(b.schluessel)])) melde(`„${b.name}“ ist noch in einem eigenen Fenster offen.`);
  else await verwirf(b);
}

/** False when the user would rather keep it. */
export async function verwirf({ schluessel, name }: Bearbeitung): Promise<boolean> {
  const antwort = await frage({
    titel: `Änderungen an „${name}“ verwerfen?`,
    text: "Was im Editor gespeichert wurde, ist danach weg.",
    ja: "Verwerfen",
    gefahr: true,
  });
  if (antwort === "ja") await befehle.bearbeitung_verwerfen({ schluessel });
  return antwort === "ja";
}
