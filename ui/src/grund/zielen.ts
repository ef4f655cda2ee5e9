// A click hits what the person saw. Bars, new mail and messages come by themselves and move what lies below them, or
// cover it, also in the moment in which somebody presses. So whoever lets something come says so, and a press that was
// on its way goes to what stood there before. And many people click twice where once would do: the second half of that
// must not reach what the first has brought there, such as the next task, or the background of a dialogue.

import { useLayoutEffect, useRef, useState } from "react";

/** Nobody sees something new and has pressed on it before that, in milliseconds. */
const BEMERKT = 400;
/** So soon after a press another one still means what the first has done. */
export const EINE_ABSICHT = 500;
/** No hand is quite still. */
const ZITTERN = 6;

/** What stands among others of its kind: in its place the next one would be about something else. */
const EINES_VON_VIELEN = "[role=option], [role=treeitem], [role=status] > *, li, [data-termin]";
const KNOPF = "button, a[href], label";
/** What lies over the window. */
const DARUEBER = "dialog, [role=menu]";
/** Takes what was meant for something that has gone. */
const NICHTS = document.createElement("i");

interface Stelle {
  was: Element;
  /** `was` may be its symbol, which is another one when it is pressed again. */
  knopf: Element | null;
  eines: Element | null;
}

interface Druck extends Stelle {
  x: number;
  y: number;
  um: number;
}

/** What stood under the mouse, and when another picture took its place. */
interface Verdraengtes extends Stelle {
  x: number;
  y: number;
  bis: number;
}

let zeiger: { x: number; y: number } | null = null;
let verdraengte: Verdraengtes[] = [];
/** What has unfolded over its neighbours by itself. */
let entfaltet: { was: Element; vorher: DOMRect; um: number } | null = null;
let gedrueckt: Druck | null = null;
let nochmal = false;
let leitetUm = false;
let umgeleitet: Element | null = null;

const stelle = (was: Element): Stelle => ({
  was,
  knopf: was.closest(KNOPF),
  eines: was.closest(EINES_VON_VIELEN),
});
const istNoch = (s: Stelle, e: Element | null) =>
  s.was === e || Boolean(e && (s.knopf?.contains(e) || s.eines?.contains(e)));

/** Is called before something moves that nobody has touched. */
export function merkeZiel(): void {
  if (!zeiger || window.event?.type === "click" || verdraengte.some((v) => v.bis === Infinity)) return;
  const { x, y } = zeiger;
  const was = document.elementFromPoint(x, y); // may lay out the whole page
  if (!was) return;
  const dort = { ...stelle(was), x, y, bis: Infinity };
  verdraengte.push(dort);
  requestAnimationFrame(() => {
    dort.bis = performance.now();
    if (istNoch(dort, document.elementFromPoint(x, y))) verdraengte = verdraengte.filter((v) => v !== dort);
  });
}

/** Is called when `was` has unfolded under the mouse, and covers more than `vorher`. */
export function merkeEntfaltung(was: Element, vorher: DOMRect): void {
  entfaltet = { was, vorher, um: performance.now() };
}

/** What somebody was on the way to when something has unfolded over it. */
function verdecktes(e: MouseEvent): Element | undefined {
  if (!entfaltet || e.timeStamp - entfaltet.um > BEMERKT) return undefined;
  const { was, vorher } = entfaltet;
  const { clientX: x, clientY: y } = e;
  if (!was.contains(e.target as Element) || (x < vorher.right && y < vorher.bottom)) return undefined;
  return document.elementsFromPoint(x, y).find((darunter) => !was.contains(darunter));
}

function steht(e: Element | null): e is Element {
  if (!e?.isConnected) return false;
  const r = e.getBoundingClientRect();
  return r.width > 0 && r.right > 0 && r.left < innerWidth && r.bottom > 0 && r.top < innerHeight;
}

/** A button that was only drawn anew, such as those above the next message, or another part of the same thing. */
function istErsatz({ was, knopf, eines }: Stelle, neu: Element): boolean {
  if (eines) return false;
  const neuer = neu.closest(KNOPF) ?? neu;
  if ((knopf ?? was).contains(neuer) || neuer.contains(knopf ?? was)) return !neuer.matches("dialog");
  if (!knopf || knopf.isConnected || !neuer.matches(KNOPF)) return false;
  const name = (e: Element) => e.ariaLabel ?? e.textContent;
  return !knopf.closest(DARUEBER) && !neuer.closest(DARUEBER) && name(knopf) === name(neuer);
}

/** What lay over the window and was pressed, or clicked beside, closed before the click was over. */
const istZu = ({ was }: Stelle) => !was.isConnected && was.closest(DARUEBER) !== null;

/** What the press was meant for, if something else has come there since. */
function gemeintes(e: MouseEvent): Element | null {
  const neu = e.target as Element;
  const { clientX: x, clientY: y, timeStamp: um } = e;
  const nah = (dort: { x: number; y: number }) => Math.hypot(dort.x - x, dort.y - y) <= ZITTERN;
  const davor = gedrueckt;
  gedrueckt = e.button ? null : { ...stelle(neu), x, y, um }; // the others open menus, perhaps under the mouse
  // The window's engine counts the presses in one place, but loses count when it has too much to do.
  const schnell = davor !== null && e.detail === 1 && nah(davor) && um - davor.um < BEMERKT;
  nochmal = !e.button && (e.detail > 1 || schnell);
  verdraengte = verdraengte.filter((v) => v.bis > um - BEMERKT);
  const verdraengt = verdraengte.find(nah);
  const dort =
    verdraengt && !istNoch(verdraengt, neu)
      ? ([verdraengt.was, verdraengt.eines].find(steht) ?? (verdraengt.eines && NICHTS))
      : null;
  const ziel = dort ?? neu;
  return davor && nochmal && !istNoch(davor, ziel) && !istErsatz(davor, ziel) ? NICHTS : dort;
}

/** Says what the window's engine doesn't when it has lost count, as after a click elsewhere just before. */
function ergaenzeDoppelklick(e: MouseEvent): void {
  if (e.type !== "click" || e.detail !== 1 || !nochmal) return;
  const doppelt = new MouseEvent("dblclick", {
    bubbles: true,
    cancelable: true,
    composed: true,
    view: window,
    detail: 2,
    clientX: e.clientX,
    clientY: e.clientY,
  });
  setTimeout(() => e.target?.dispatchEvent(doppelt)); // after all that the click does
}

const FOKUSSIERBAR = "a[href], button, input, textarea, select, [tabindex]";

function leite(e: MouseEvent): void {
  if (leitetUm) return;
  if (e.type === "pointerdown") umgeleitet = gemeintes(e) ?? verdecktes(e) ?? null;
  else if (!e.isTrusted) return; // the program itself
  if (!umgeleitet && gedrueckt && istZu(gedrueckt)) umgeleitet = NICHTS;
  if (!umgeleitet) return ergaenzeDoppelklick(e);
  e.stopImmediatePropagation();
  leitetUm = true;
  const Art = e.constructor as typeof MouseEvent;
  const gilt = umgeleitet.dispatchEvent(new Art(e.type, e));
  if (!gilt || !e.type.startsWith("pointer")) e.preventDefault(); // without its pointer there would be no mouse
  if (gilt && e.type === "mousedown")
    umgeleitet.closest<HTMLElement>(FOKUSSIERBAR)?.focus({ preventScroll: true });
  leitetUm = false;
}

let getastet: { key: string; wo: Element; um: number } | null = null;

/** Enter pressed twice, or held down, must not open what lies behind the form that it has closed. */
function hueteTaste(e: KeyboardEvent): void {
  if (!e.isTrusted) return;
  const davor = getastet;
  const gilt = e.key === "Enter" || e.key === " ";
  getastet = gilt ? { key: e.key, wo: e.target as Element, um: e.timeStamp } : null;
  if (!gilt || davor?.key !== e.key || davor.wo.isConnected) return;
  if (!e.repeat && e.timeStamp - davor.um > BEMERKT) return;
  getastet = { ...davor, um: e.timeStamp };
  e.preventDefault();
  e.stopImmediatePropagation();
}

/** Comes before all listeners that do something. */
export function hueteZiele(): void {
  addEventListener("pointermove", (e) => (zeiger = { x: e.clientX, y: e.clientY }), {
    capture: true,
    passive: true,
  });
  for (const art of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"] as const)
    addEventListener(art, leite, true);
  addEventListener("contextmenu", leite, true);
  // Whoever moves the page knows where things are.
  const vergiss = () => {
    verdraengte = [];
    gedrueckt = umgeleitet = null;
  };
  for (const art of ["wheel", "keydown"]) addEventListener(art, vergiss, { capture: true, passive: true });
  addEventListener("keydown", hueteTaste, true);
}

/** For what appears by itself, and goes by itself. */
export function useKommtVonSelbst(): void {
  useState(merkeZiel);
  useLayoutEffect(() => merkeZiel, []);
}

/** For what changes by itself. */
export function useAendertSichVonSelbst(stand: unknown): void {
  const letzter = useRef(stand);
  if (letzter.current === stand) return;
  letzter.current = stand;
  merkeZiel();
}

/** For what must not happen twice because somebody clicks twice where once would do. */
export function zweiteHaelfte(): boolean {
  const e = window.event as MouseEvent | undefined;
  return e?.type === "click" && (e.detail > 1 || (e.detail === 1 && nochmal));
}
