// How forms are left: Esc, "Abbrechen" and a click beside them all do the same, and ask once when something would be
// lost. Whoever goes to another view, closes the window or ends the program is asked nothing: what was typed is kept
// (`formularplatz`, `vorhaben`). Only a setting that others rely on asks then, too.

import { useEffect, useRef, type KeyboardEvent } from "react";
import { kehreInsFormular } from "../grund/fokus";
import { weg, zeige } from "../zustand/weg";
import { frage } from "./Dialog";

interface Formular {
  /** "Termin": the question names it. */
  was: string;
  /** Where there is one for each mailbox: which of them. */
  wessen?: string;
  geaendert: boolean;
  /** What saving does, when it does more than that. */
  ja?: string;
  /** Others get mail by it. */
  sendet?: boolean;
  /** Answers false when it was refused; then the form says why. */
  speichere: () => Promise<boolean> | boolean;
  /** Closes it, and forgets what was typed. */
  verwirf: () => unknown;
}

/** False when the user stays in it. */
export async function verlasseFormular({
  was,
  wessen,
  geaendert,
  ja,
  sendet,
  speichere,
  verwirf,
}: Formular): Promise<boolean> {
  if (geaendert) kehreInsFormular();
  const antwort = geaendert
    ? await frage({
        titel: `${was} speichern?`,
        text: wessen,
        ja: ja ?? "Speichern",
        sendet,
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

/** For a switch that others rely on, and that only holds once it is saved: whoever goes elsewhere is asked at once. */
export function useAbschied(formular: Formular): void {
  const jetzt = useRef(formular);
  jetzt.current = formular;
  useEffect(() => {
    const hier = weg.lies();
    return weg.horche(
      () => void verlasseFormular(jetzt.current).then((fort) => fort || zeige(hier.id, hier.seite)),
    );
  }, []);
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
