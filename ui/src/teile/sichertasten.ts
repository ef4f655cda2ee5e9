import type { KeyboardEvent } from "react";

function sichere(e: KeyboardEvent<HTMLElement>): void {
  if (!(e.ctrlKey || e.metaKey) || e.altKey || e.shiftKey || !/^(s|enter)$/i.test(e.key)) return;
  const formular = e.currentTarget;
  if (!formular.contains(e.target as Node)) return; // a dialogue over it
  e.preventDefault(); // a selection list would open
  if (e.repeat) return;
  // What was typed last is taken first.
  const feld = document.activeElement as HTMLElement | null;
  feld?.blur();
  feld?.focus();
  setTimeout(() => formular.querySelector<HTMLElement>(".qd-knopf-haupt")?.click());
}

/**
 * For a form: Ctrl+S and Ctrl+Enter press its main button, before a text makes a new line of the second. After a click
 * between the fields the keys are still the form's, and not those of the view around it.
 */
export const SICHERTASTEN = { tabIndex: -1, onKeyDownCapture: sichere };

/**
 * The same where others get mail by it: Enter in a field is meant for the field, and who only wants to keep what is
 * written is asked, as when the form is left. So only the button and Ctrl+Enter do it.
 */
export const sendetasten = (verlasse: () => unknown) => ({
  ...SICHERTASTEN,
  onKeyDownCapture(e: KeyboardEvent<HTMLElement>) {
    const sichert = e.key.toLowerCase() === "s" && (e.ctrlKey || e.metaKey) && !e.altKey && !e.shiftKey;
    if (!sichert || !e.currentTarget.contains(e.target as Node)) return sichere(e);
    e.preventDefault();
    e.stopPropagation();
    if (!e.repeat) verlasse();
  },
  onKeyDown(e: KeyboardEvent<HTMLElement>) {
    if (e.key === "Enter" && e.target instanceof HTMLInputElement) e.preventDefault();
  },
});
