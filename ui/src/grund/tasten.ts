import { useEffect, type KeyboardEvent as ReactKeyboardEvent } from "react";

/** Gives an element the focus and the key that was pressed elsewhere. */
export function reicheWeiter(e: KeyboardEvent, element: HTMLElement): void {
  element.focus({ preventScroll: true });
  if (!element.dispatchEvent(new KeyboardEvent(e.type, e))) e.preventDefault();
}

/** The first such element in the view that is shown: those that were left rest behind it. */
export function findeGezeigtes(wahl: string): HTMLElement | undefined {
  const alle = [...document.querySelectorAll<HTMLElement>(wahl)];
  return alle.find((e) => !e.closest("[data-ruht], [inert], [style*='display: none']"));
}

const ziele: string[] = [];

/** Where the keys belong in the views that are shown. */
export const heime = () => ziele.map(findeGezeigtes);

/** The keys of this view belong there when what had them has gone. */
export function useHeim(ziel: string): void {
  useEffect(() => {
    ziele.unshift(ziel);
    return () => void ziele.splice(ziele.indexOf(ziel), 1);
  }, [ziel]);
}

/**
 * Keys pressed while nothing has the focus, such as after a click beside everything or on a button that
 * has gone with its message, are meant for the element that `ziel` selects.
 */
export function useHerrenloseTasten(ziel: string): void {
  useHeim(ziel);
  useEffect(() => {
    const taste = (e: KeyboardEvent) => {
      if (e.target !== document.body || istTab(e) || document.querySelector("dialog[open]")) return;
      const element = findeGezeigtes(ziel);
      if (!element) return;
      e.stopImmediatePropagation();
      reicheWeiter(e, element);
    };
    addEventListener("keydown", taste, true);
    return () => removeEventListener("keydown", taste, true);
  }, [ziel]);
}

/**
 * The window hands on what a frame had no use for, since a frame keeps its keys to itself. After a click into a
 * message all keys are the program's again, in a plugin's page those that nobody presses to write or to choose.
 */
export function nimmTastenAusRahmen(): void {
  document.addEventListener("qd-taste", (e) => {
    const rahmen = document.activeElement;
    if (!(rahmen instanceof HTMLIFrameElement)) return;
    const taste = JSON.parse((e as CustomEvent<string>).detail) as KeyboardEventInit & { key: string };
    const eigener = rahmen.contentDocument !== null;
    if (!eigener && !taste.ctrlKey && !taste.altKey && !/^F\d/.test(taste.key)) return;
    rahmen.dispatchEvent(new KeyboardEvent("keydown", { ...taste, bubbles: true, cancelable: true }));
  });
}

const leer = (wahl: Selection | null | undefined) => !wahl || (wahl.isCollapsed && !String(wahl));

/**
 * Where nothing is selected there is nothing to copy. The window's engine copies that, too, and what was in the clipboard
 * is lost. A message's text keeps its keys to itself, so the window tells of this one before it comes.
 */
export function hueteZwischenablage(): void {
  let rahmen: HTMLIFrameElement | null = null;
  document.addEventListener("qd-kopiert", () => {
    const da = document.activeElement;
    const text = da instanceof HTMLIFrameElement ? da.contentDocument : null;
    rahmen = text && leer(text.getSelection()) ? (da as HTMLIFrameElement) : null;
    if (rahmen) window.focus();
  });
  const taste = (e: KeyboardEvent) => {
    if (!e.ctrlKey || e.shiftKey || e.altKey || !/^(c|insert)$/i.test(e.key)) return;
    if (rahmen || (!schreibt(e.target) && leer(getSelection()))) e.preventDefault();
    if (rahmen) e.stopImmediatePropagation();
    rahmen?.focus({ preventScroll: true });
    rahmen = null;
  };
  addEventListener("keydown", taste, true);
}

const TASTEN: Record<string, string> = {
  " ": "Leertaste",
  ArrowDown: "Pfeil ab",
  ArrowUp: "Pfeil auf",
  Backspace: "Rücktaste",
  Delete: "Entf",
  Enter: "Eingabe",
  Escape: "Esc",
  Insert: "Einfg",
  PageDown: "Bild ab",
  PageUp: "Bild auf",
};

/** A pressed key as users read it: "Strg+Umschalt+R", "Entf". */
export function tastenname(
  e: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey">,
): string {
  const name = TASTEN[e.key] ?? (e.key.length === 1 ? e.key.toUpperCase() : e.key);
  return [(e.ctrlKey || e.metaKey) && "Strg", e.altKey && "Alt", e.shiftKey && "Umschalt", name]
    .filter(Boolean)
    .join("+");
}

/** With Shift the window's engine has no name for it. */
export const istTab = ({ key, code }: { key: string; code: string }) => key === "Tab" || code === "Tab";

export const istMenuetaste = ({ key, shiftKey }: { key: string; shiftKey: boolean }) =>
  key === "ContextMenu" || (shiftKey && key === "F10");

/** The menu key opens what a right click on the same thing does. Lists know better which row is meant. */
export function ergaenzeMenuetaste(): void {
  const taste = (e: KeyboardEvent) => {
    const ziel = e.target as Element;
    if (!istMenuetaste(e) || schreibt(ziel) || ziel.matches("[role=listbox]")) return;
    if (ziel.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true }))) return;
    e.preventDefault();
    e.stopImmediatePropagation();
  };
  addEventListener("keydown", taste, true);
}

/** True where keys write text, so that they are no shortcuts there. */
export function schreibt(ziel: EventTarget | null): boolean {
  return ziel instanceof HTMLElement && (ziel.isContentEditable || ziel.matches("input, textarea, select"));
}

/** After a click the window's engine doesn't show where the focus goes, also when a key sends it there. */
export function fokussiere(e: HTMLElement | undefined): void {
  e?.focus({ focusVisible: true } as FocusOptions);
}

/** Up and down go through everything below this element that carries `data-halt`. */
export function wandere(e: ReactKeyboardEvent<HTMLElement>): void {
  if (e.key !== "ArrowDown" && e.key !== "ArrowUp") return;
  const halte = [...e.currentTarget.querySelectorAll<HTMLElement>("[data-halt]")];
  const hier = halte.indexOf(document.activeElement as HTMLElement);
  if (hier < 0) return;
  e.preventDefault();
  fokussiere(halte[hier + (e.key === "ArrowDown" ? 1 : -1)]);
}
