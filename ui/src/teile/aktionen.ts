// What can be done with something stands in one list. Its menu, its keys and its buttons are made from that.

import { useEffect, useRef } from "react";
import type { Menueeintrag } from "./Menue";
import { melde } from "./Meldungen";
import { schreibt, tastenname } from "../grund/tasten";

export interface Aktion<T> {
  /** Finds the action in its list, for a button of its own. */
  name: string;
  text: string | ((t: T) => string);
  symbol: string | ((t: T) => string);
  /** As the user reads it: "Strg+Umschalt+R", "Entf". */
  taste?: string;
  gefahr?: boolean;
  /** Without it the action is always there. */
  geht?: (t: T) => boolean;
  /** Why it can't be done right now: the menu shows it greyed, the key says the sentence. */
  hindernis?: (t: T) => string | null;
  tu: (t: T) => unknown;
}

export type Aktionen<T> = readonly (Aktion<T> | "trenner")[];

export interface Tastendruck {
  key: string;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  altKey: boolean;
  repeat: boolean;
  target: EventTarget | null;
  preventDefault(): void;
}

/** In a text these belong to the text. */
const SCHREIBTASTE = /^(Umschalt\+)?(?!Esc$|F\d)[^+]+$|^Strg\+[ACVXYZ]$/;

export function aktionstext<T>(a: Aktion<T>, t: T): string {
  return typeof a.text === "function" ? a.text(t) : a.text;
}

export function aktionssymbol<T>(a: Aktion<T>, t: T): string {
  return typeof a.symbol === "function" ? a.symbol(t) : a.symbol;
}

export function menueAus<T>(aktionen: Aktionen<T>, t: T): Menueeintrag[] {
  const eintraege = aktionen
    .filter((a) => a === "trenner" || (a.geht?.(t) ?? true))
    .map((a): Menueeintrag => {
      if (a === "trenner") return a;
      return {
        text: aktionstext(a, t),
        symbol: aktionssymbol(a, t),
        taste: a.taste,
        gefahr: a.gefahr,
        aus: Boolean(a.hindernis?.(t)),
        tu: () => a.tu(t),
      };
    });
  // A line stands between two entries only.
  return eintraege.filter(
    (e, i) => e !== "trenner" || (i > 0 && i < eintraege.length - 1 && eintraege[i - 1] !== "trenner"),
  );
}

/** Does what the key stands for. False when it is none of these; then it is still free for others. */
export function tasteAus<T>(e: Tastendruck, aktionen: Aktionen<T>, t: T): boolean {
  const taste = tastenname(e);
  if (schreibt(e.target) && SCHREIBTASTE.test(taste)) return false;
  const aktion = aktionen.find((a) => a !== "trenner" && a.taste === taste && (a.geht?.(t) ?? true));
  if (!aktion || aktion === "trenner") return false;
  e.preventDefault();
  // A key that is held down must not empty a list.
  if (e.repeat) return true;
  const hindernis = aktion.hindernis?.(t);
  if (hindernis) melde(hindernis);
  else aktion.tu(t);
  return true;
}

/** The keys of these actions work in the whole window while the component is shown. */
export function useTasten<T>(aktionen: Aktionen<T>, t: T): void {
  const jetzt = useRef({ aktionen, t });
  jetzt.current = { aktionen, t };
  useEffect(() => {
    const taste = (e: KeyboardEvent) => {
      if (!e.defaultPrevented) tasteAus(e, jetzt.current.aktionen, jetzt.current.t);
    };
    addEventListener("keydown", taste);
    return () => removeEventListener("keydown", taste);
  }, []);
}
