import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { oeffneFenster } from "../../grund/fenster";
import { speicher } from "../../grund/speicher";
import { frage } from "../../teile/Dialog";
import { melde } from "../../teile/Meldungen";
import type { Bearbeitung, Editorangaben } from "../../typenDienste";

/** The editor's package stays the same until the program starts again. */
export const editor = speicher<Editorangaben | null>(null);
let geladen: Promise<void> | null = null;

export function ladeEditor(): void {
  geladen ??= befehle.plugin_editor().then(editor.setze, () => void (geladen = null));
}

export function bearbeitbar(name: string): boolean {
  const endung = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  return name.includes(".") && Boolean(editor.lies()?.endungen.includes(endung));
}

const sperre = (schluessel: string) => `qd.bearbeiten.${schluessel}`;

/** Keeps the document for this window until it closes: of two windows the later save would undo the other's. */
export function belege(schluessel: string): void {
  void navigator.locks?.request(sperre(schluessel), () => new Promise(() => {}));
}

/** Opens the window for a document that `beginne` gives to the editor. */
export async function bearbeite(beginne: () => Promise<Bearbeitung>): Promise<void> {
  try {
    const { schluessel, name } = await beginne();
    const belegt = await navigator.locks?.query();
    if (belegt?.held?.some((s) => s.name === sperre(schluessel)))
      return void melde(`„${name}“ ist schon in einem eigenen Fenster offen.`);
    await oeffneFenster("bearbeiten", name, { schluessel });
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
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
