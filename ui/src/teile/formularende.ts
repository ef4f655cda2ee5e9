// How forms are left: Esc, "Abbrechen" and a click beside them all do the same, and ask once when something would be
// lost. Whoever goes to another view, closes the window or ends the program is asked nothing: what was typed is kept
// (`formularplatz`, `vorhaben`).

import type { KeyboardEvent } from "react";
import { frage } from "./Dialog";

interface Formular {
  /** "Termin": the question names it. */
  was: string;
  geaendert: boolean;
  /** What saving does, when it does more than that. */
  ja?: string;
  /** Answers false when it was refused; then the form says why. */
  speichere: () => Promise<boolean> | boolean;
  /** Closes it, and forgets what was typed. */
  verwirf: () => unknown;
}

/** False when the user stays in it. */
export async function verlasseFormular({
  was,
  geaendert,
  ja,
  speichere,
  verwirf,
}: Formular): Promise<boolean> {
  const antwort = geaendert
    ? await frage({
        titel: `${was} speichern?`,
        ja: ja ?? "Speichern",
        sonst: "Verwerfen",
        nein: "Weiter bearbeiten",
        beimSchreiben: true,
      })
    : "sonst";
  if (antwort === "nein") return false;
  if (antwort === "ja") return speichere();
  await verwirf();
  return true;
}

/**
 * Ctrl+S and Ctrl+Enter press the main button of a form. Where a text would make a new line of the second, this is for
 * `onKeyDownCapture`.
 */
export function sichertMitTaste(e: KeyboardEvent<HTMLElement>): void {
  if (!(e.ctrlKey || e.metaKey) || e.altKey || e.shiftKey || !/^(s|enter)$/i.test(e.key)) return;
  if (!e.currentTarget.contains(e.target as Node)) return; // a dialogue over it
  e.preventDefault(); // a selection list would open
  if (e.repeat) return;
  const formular = e.currentTarget.closest("form") ?? e.currentTarget;
  // What was typed last is taken first.
  const feld = document.activeElement as HTMLElement | null;
  feld?.blur();
  feld?.focus();
  setTimeout(() => formular.querySelector<HTMLElement>(".qd-knopf-haupt")?.click());
}

/** For forms that stand in a view. Dialogues hear of Esc by themselves. */
export function beiEsc(verlasse: () => unknown) {
  return (e: KeyboardEvent) => {
    // A list of suggestions or a menu closes first.
    if (e.key !== "Escape" || e.defaultPrevented) return;
    e.stopPropagation();
    e.preventDefault(); // or the same key closes the question that it has just opened
    void verlasse();
  };
}
