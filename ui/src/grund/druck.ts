// Many people click twice where once would do, or press a key a moment too long. The rest of that still means what the
// first press has hit: neither what it has opened there, nor what lay behind or below something that has closed.

import { schreibt, tastenname } from "./tasten";
import { knopfUm, ZITTERN } from "./zeiger";

/** So soon after a press the same one in the same place means the same, in milliseconds. */
const EINE_ABSICHT = 400;
/** Who types where nothing takes it looks up after so long at most. */
const BLIND = 2000;
/** In a text they belong to it. Elsewhere they file, tick off, open and delete. */
const TEXTTASTE = /^(Backspace|Delete|Enter| )$/;
const UMSCHALTER = /^(?:Shift|Control|Alt|AltGraph|Meta)$/;

/** What lies over the window. */
const EBENE = "dialog, [role=menu], .qd-daneben";
/** What stands among others of its kind: in its place the next one would be about something else. */
const EINES_VON_VIELEN = "[role=option], [role=treeitem], [role=status] > *, li, [data-termin]";

interface Druck {
  um: number;
  /** The key with those held down beside it, or nothing for the mouse. */
  taste: string;
  x: number;
  y: number;
  knopf: Element;
  ebene: Element | null;
  eines: Element | null;
}

let letzter: Druck | null = null;
let nochmal = false;
let verschluckt = false;
function druckVon(e: MouseEvent | KeyboardEvent): Druck {
  const ziel = e.target as Element;
  const [taste, x, y] = e instanceof KeyboardEvent ? [tastenname(e), 0, 0] : ["", e.clientX, e.clientY];
  return {
    um: e.timeStamp,
    taste,
    x,
    y,
    knopf: knopfUm(ziel),
    ebene: ziel.closest(EBENE),
    eines: ziel.closest(EINES_VON_VIELEN),
  };
}

const name = (e: Element) => e.ariaLabel ?? e.textContent;

/** Also when it was drawn anew meanwhile, as the buttons above the next message are. */
const istDasselbe = (a: Druck, b: Druck) =>
  a.ebene === b.ebene && a.eines === b.eines && (a.knopf.isConnected || name(a.knopf) === name(b.knopf));

/** Whether the press is for something else than the one that it repeats. */
function gehtInsLeere(e: MouseEvent | KeyboardEvent): boolean {
  const neu = druckVon(e);
  const davor = letzter;
  letzter = neu;
  nochmal =
    davor?.taste === neu.taste &&
    ("repeat" in e && e.repeat ? true : neu.um - davor.um < EINE_ABSICHT) &&
    Math.hypot(neu.x - davor.x, neu.y - davor.y) <= ZITTERN;
  if (!davor || !nochmal || istDasselbe(davor, neu)) return false;
  letzter = { ...davor, um: neu.um };
  return true;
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
  if (e.type === "click" && e.detail === 1 && nochmal)
    setTimeout(() => e.target?.dispatchEvent(new MouseEvent("dblclick", e)));
}

/** Whoever types where nothing takes it means a text elsewhere, and so do the keys in between that belong to a text. */
function hueteTippen(): void {
  let zuletzt = -Infinity;
  const getippt = (e: KeyboardEvent) => e.isTrusted && !e.ctrlKey && !e.altKey && !schreibt(e.target);
  addEventListener(
    "keydown",
    (e) => {
      if (!getippt(e) || !(e.key.length === 1 || TEXTTASTE.test(e.key) || e.key === "Shift"))
        zuletzt = -Infinity;
      else if (TEXTTASTE.test(e.key) && e.timeStamp - zuletzt < BLIND) {
        zuletzt = e.timeStamp;
        halteAuf(e);
      }
    },
    true,
  );
  // Once everybody could take the letter.
  addEventListener("keydown", (e) => {
    if (getippt(e) && /^\S$/u.test(e.key) && !e.defaultPrevented) zuletzt = e.timeStamp;
  });
  addEventListener("pointerdown", () => (zuletzt = -Infinity), true);
}

/** Comes before all listeners that do something. */
export function hueteDruck(): void {
  hueteTippen();
  for (const art of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "dblclick"] as const)
    addEventListener(art, maus, true);
  addEventListener(
    "keydown",
    (e) => {
      if (!e.isTrusted) return;
      if (e.key === "Enter" || e.key === " ") {
        if (gehtInsLeere(e)) halteAuf(e);
      } else if (!UMSCHALTER.test(e.key)) letzter = null; // who presses another key in between means both
    },
    true,
  );
}

/** For what must not happen twice because somebody clicks twice where once would do. */
export function zweiteHaelfte(): boolean {
  return window.event?.type === "click" && nochmal;
}
