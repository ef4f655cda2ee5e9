// Whoever types on without looking up must not answer a question that came in between. Whoever knows the question may
// answer it as fast as they like: a single key, and nothing typed after it, is an answer.

import { useEffect, useRef, type KeyboardEvent } from "react";
import { EINE_ABSICHT } from "../grund/zielen";

/** Nobody has read a question before that, in milliseconds. */
const GELESEN = 400;
/** So long the next letter takes at most. */
const NAECHSTER = 250;
/** Whoever has stopped typing for so long has seen it. */
const PAUSE = 700;

const UMSCHALTER = new Set(["Control", "Shift", "Alt", "AltGraph", "Meta"]);

/** The last two keys, wherever they were pressed. */
let [vorige, letzte] = [
  { key: "", timeStamp: 0 },
  { key: "", timeStamp: 0 },
];
window.addEventListener(
  "keydown",
  ({ key, timeStamp }) => {
    if (!UMSCHALTER.has(key)) [vorige, letzte] = [letzte, { key, timeStamp }];
  },
  true,
);

/** For `onKeyDownCapture` around the buttons of a question. */
export function useBlindlings(): (e: KeyboardEvent) => void {
  const stand = useRef<{ seit: number; getippt: number; uhr?: ReturnType<typeof setTimeout> }>({
    seit: 0,
    getippt: -Infinity,
  });
  useEffect(() => {
    const hier = stand.current;
    hier.seit = performance.now();
    return () => clearTimeout(hier.uhr);
  }, []);
  return (e) => {
    const hier = stand.current;
    const um = e.timeStamp;
    const drueckt = e.key === "Enter" || e.key === " ";
    if (!drueckt && (e.key.length > 1 || e.ctrlKey || e.altKey || e.metaKey)) return;
    if (drueckt && (e.repeat || (vorige.key === e.key && um - vorige.timeStamp < EINE_ABSICHT))) {
      e.preventDefault();
      e.stopPropagation();
      return;
    }
    const tippt = um - hier.getippt < PAUSE;
    clearTimeout(hier.uhr);
    if (!drueckt || tippt) hier.getippt = um;
    else if (um - hier.seit > GELESEN) return;
    else {
      const knopf = e.target as HTMLElement;
      hier.uhr = setTimeout(() => knopf.click(), NAECHSTER);
    }
    e.preventDefault();
    e.stopPropagation();
  };
}
