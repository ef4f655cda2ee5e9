// A key or click does what it says, whenever it comes. Two exceptions hold in each window: the second half of a double
// click, which many people make where one click would do, and the keys that belong to a word typed where nothing takes it.

import { schreibt } from "./tasten";
import { ZITTERN } from "./zeiger";

/** So soon after a click the next one in the same place is its second half, in milliseconds. */
const DOPPELKLICK = 400;
/** So soon after a letter the keys of a text belong to it. */
const WORT = 500;
/** Elsewhere they file, tick off and open. */
const TEXTTASTE = /^(Backspace|Enter| )$/;

/** What lies over the window. */
const EBENE = "dialog, [role=menu]";
/** What a click can be for. */
const SACHE = "button, a[href], label, [role=option], [role=treeitem], [data-termin]";

interface Druck {
  um: number;
  x: number;
  y: number;
  sache: Element | null;
  ebene: Element | null;
  /** The first, second … of those that came quickly in one place. */
  mal: number;
}

let letzter: Druck | null = null;
let verschluckt = false;

/** Whether it is the second half of a click that was for something else: for what it has opened there or taken away. */
function gehtInsLeere({ target, timeStamp: um, clientX: x, clientY: y }: MouseEvent): boolean {
  const davor = letzter;
  const ziel = target as Element;
  const gleich = davor && um - davor.um < DOPPELKLICK && Math.hypot(x - davor.x, y - davor.y) <= ZITTERN;
  const [sache, ebene] = [ziel.closest(SACHE), ziel.closest(EBENE)];
  letzter = { um, x, y, sache, ebene, mal: gleich ? davor.mal + 1 : 1 };
  return letzter.mal === 2 && (ebene !== davor!.ebene || (sache !== null && sache !== davor!.sache));
}

function halteAuf(e: Event): void {
  e.preventDefault();
  e.stopImmediatePropagation();
}

function maus(e: MouseEvent): void {
  // A key, or the program itself, which only adds a press that the window's engine has left out.
  if ((!e.isTrusted && e.type !== "pointerdown") || (e.type === "click" && !e.detail)) return;
  if (e.type === "pointerdown") {
    verschluckt = !e.button && gehtInsLeere(e);
    if (e.button) letzter = null; // it opens a menu, perhaps under the mouse
  } else if (letzter?.ebene?.isConnected === false) verschluckt = true; // closed before the click was over
  if (verschluckt) return halteAuf(e);
  // The window's engine loses count when somebody has just clicked elsewhere.
  if (e.type === "click" && e.detail === 1 && letzter?.mal === 2)
    setTimeout(() => e.target?.dispatchEvent(new MouseEvent("dblclick", e)));
}

function hueteTippen(): void {
  let buchstabe: KeyboardEvent | null = null;
  addEventListener(
    "keydown",
    (e) => {
      if (!e.isTrusted || e.ctrlKey || e.altKey || schreibt(e.target)) return;
      if (/^\S$/u.test(e.key)) buchstabe = e;
      const tippt = buchstabe && !buchstabe.defaultPrevented && e.timeStamp - buchstabe.timeStamp < WORT;
      if (tippt && TEXTTASTE.test(e.key)) halteAuf(e);
    },
    true,
  );
}

/** Comes before all listeners that do something. */
export function hueteDruck(): void {
  hueteTippen();
  for (const art of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"] as const)
    addEventListener(art, maus, true);
  addEventListener("keydown", () => (letzter = null), true); // who types between two clicks means both
}

/** For what must not happen twice because somebody clicks twice where once would do. */
export function zweiteHaelfte(): boolean {
  return window.event?.type === "click" && letzter?.mal === 2;
}
