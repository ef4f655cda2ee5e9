// The keys always have a place to go. A dialogue, a form or the button of something deleted takes the focus along when
// it closes, and from nowhere the window's engine finds no way back into the page.

import { useLayoutEffect, type RefObject } from "react";
import { findeGezeigtes, heime, schreibt } from "./tasten";

export const ERREICHBAR = [
  "a[href]",
  "button",
  "input",
  "select",
  "textarea",
  "iframe",
  "[contenteditable=true]",
  "[tabindex]",
]
  .map((wahl) => `${wahl}:not([tabindex="-1"], [data-kehre])`)
  .join();

/** Gives the focus to the first that takes it: hidden and disabled elements refuse. */
export function fokussiereErstes(elemente: Iterable<HTMLElement>, wie?: FocusOptions): void {
  for (const e of elemente) {
    e.focus(wie);
    if (document.activeElement === e) return;
  }
}

/** What had the focus last, and all around it. */
let umgebung: readonly Element[] = [];
/** Where somebody has written last in a view's form. */
let formularfeld: HTMLElement | undefined;

/** Before a question about the form: whoever stays in it writes on there. */
export function kehreInsFormular(): void {
  if (!schreibt(document.activeElement)) formularfeld?.focus({ preventScroll: true });
}

function* naechste(weg: Element | null, vorher: Element | null): Generator<HTMLElement> {
  const bleibt = (e: Element | null | undefined): e is HTMLElement =>
    e instanceof HTMLElement && e !== document.body && e.isConnected && !weg?.contains(e);
  if (bleibt(vorher)) yield vorher;
  const daheim = heime().filter(bleibt);
  const orte = umgebung.filter(bleibt);
  if (!orte[0] || orte[0].closest("main")) yield* daheim;
  // In a panel beside the view the keys stay there.
  for (const ort of [...orte, findeGezeigtes("main")].filter(bleibt)) {
    yield* daheim.filter((e) => ort.contains(e));
    // A line between panes is there before what it parts. Nobody wants the keys on it.
    for (const wahl of ["[aria-current=true], [aria-current=page]", ERREICHBAR])
      yield* [...ort.querySelectorAll<HTMLElement>(wahl)].filter((e) => bleibt(e) && e.role !== "separator");
  }
}

/** Nothing moves for that. */
const gibWeiter = (...vonWo: Parameters<typeof naechste>) =>
  fokussiereErstes(naechste(...vonWo), { preventScroll: true });

/** For what opens over the page: the focus goes back to where it was, unless somebody has given it away already. */
export function useFokusrueckgabe(ort: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const hier = ort.current!;
    const vorher = document.activeElement;
    // A rich text forgets where the cursor was, and would write the next key at its beginning.
    const wahl = getSelection()!;
    const stelle = schreibt(vorher) && wahl.rangeCount ? wahl.getRangeAt(0).cloneRange() : null;
    const istHier = () => {
      const jetzt = document.activeElement;
      return !jetzt || jetzt === document.body || hier.contains(jetzt);
    };
    return () => {
      const warHier = istHier();
      if (hier instanceof HTMLDialogElement) hier.close(); // until then all others refuse the focus
      if (istHier()) gibWeiter(hier, vorher);
      if (!warHier || document.activeElement !== vorher || !vorher?.contains(stelle?.startContainer ?? null))
        return;
      wahl.removeAllRanges();
      wahl.addRange(stelle!);
    };
  }, [ort]);
}

/** What is switched off for a while loses the focus, and has it again afterwards. */
export function useFokusNachHalt(haelt: boolean): void {
  useLayoutEffect(() => {
    if (!haelt) return;
    const vorher = document.activeElement;
    return () => {
      if (document.activeElement === document.body && vorher instanceof HTMLElement) vorher.focus();
    };
  }, [haelt]);
}

const istVerloren = () =>
  document.activeElement === document.body && umgebung.length > 0 && !umgebung[0]!.isConnected;

/**
 * The window's engine writes what is typed where the cursor was last, whatever has the focus since. That is right after a
 * click on a button, for whoever saves in between and writes on. A list and what lies over the page have a use of their
 * own for keys.
 */
export function hueteTexte(): void {
  const nurGemeintes = (e: Event) => {
    const [text, hier] = [e.target as Element, document.activeElement];
    if (!hier || hier.contains(text) || text.contains(hier)) return;
    const eigenes = hier.closest("dialog, [role=menu], .qd-erinnerungen, [role=listbox], [role=tree]");
    const gezogen = e instanceof InputEvent && /Drop|Drag/.test(e.inputType);
    if (!eigenes || gezogen) return;
    e.preventDefault();
    e.stopImmediatePropagation();
  };
  for (const was of ["beforeinput", "paste", "cut"]) addEventListener(was, nurGemeintes, true);
}

/** Finds a new place for the focus when its element has gone. */
export function hueteFokus(): void {
  addEventListener(
    "focusin",
    ({ target }) => {
      const orte: Element[] = [];
      for (let e = target as Element | null; e && e !== document.body; e = e.parentElement) orte.push(e);
      umgebung = orte;
      if (schreibt(target) && orte.some((e) => e.matches("main form"))) formularfeld = orte[0] as HTMLElement;
    },
    true,
  );
  let gesehen = false;
  new MutationObserver(() => {
    if (gesehen || !istVerloren()) return;
    gesehen = true;
    // Whoever draws the page anew may have a place of their own for it.
    requestAnimationFrame(() => {
      gesehen = false;
      if (istVerloren()) gibWeiter(null, null);
    });
  }).observe(document.body, { childList: true, subtree: true });
}
