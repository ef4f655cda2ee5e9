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
