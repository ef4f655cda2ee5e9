// Who answers types at once: while the other window still has the keyboard, and before the letter stands.
// What was typed until then is kept, and written into the letter when it does.

import { schreibt } from "./tasten";

/** What a key writes: "\b" takes a character back, "\t" goes on to the next field. Null for keys that do something else. */
function getippt(e: KeyboardEvent): string | null {
  const befehl = (e.ctrlKey || e.metaKey || e.altKey) && !e.getModifierState("AltGraph");
  if (befehl || e.isComposing) return null;
  if (e.key === "Enter") return "\n";
  if (e.key === "Tab" && !e.shiftKey) return "\t";
  if (e.key === "Backspace") return "\b";
  if (e.key === "Delete") return "";
  return [...e.key].length === 1 ? e.key : null;
}

function fange(
  nimm: (text: string) => void,
  signal: AbortSignal,
  laesst: (e: KeyboardEvent) => boolean,
): void {
  const taste = (e: KeyboardEvent) => {
    const text = getippt(e);
    if (text === null || laesst(e)) return;
    e.preventDefault();
    e.stopImmediatePropagation();
    nimm(text);
  };
  addEventListener("keydown", taste, { capture: true, signal });
}

const kanal = (token: string) => new BroadcastChannel(`qd.vortippen.${token}`);

const LAENGSTENS = 5000;
/** From when the letter stands, for its window to get the keyboard. */
const UEBERGABE = 1000;

/** In the window that opens a letter. Answers how to end it when there will be none. */
export function tippeVor(token: string): () => void {
  const ende = new AbortController();
  const { signal } = ende;
  const auf = { capture: true, signal };
  const k = kanal(token);
  let text = "";
  let steht = false;
  // "blur" and clicks overtake keys that still wait for this page. What comes without the focus was typed before.
  const genug = () => document.hasFocus() && ende.abort();
  const gib = () => {
    if (steht && text) k.postMessage(text);
    if (steht) text = "";
  };
  k.onmessage = () => {
    steht = true;
    gib();
    setTimeout(genug, UEBERGABE);
  };
  fange(
    (neu) => {
      text += neu;
      gib();
    },
    signal,
    (e) => schreibt(e.target),
  );
  const zurueck = (e: KeyboardEvent) => e.key.startsWith("Arrow") && ende.abort();
  addEventListener("keydown", zurueck, auf); // back at work in this window
  addEventListener("focus", (e) => e.target === window && ende.abort(), auf);
  addEventListener("pointerdown", () => ende.abort(), auf);
  setTimeout(genug, LAENGSTENS);
  setTimeout(() => k.close(), 60_000); // a letter may stand long after its window was there
  return () => ende.abort();
}

/** Whether another program has opened the letter. Nobody types ahead for it. */
export const istVonAussen = (token: string) => token.startsWith("mcp-");

let eigenes = "";
let bisDerBriefSteht: AbortController | undefined;

/** In the letter's own window, while it loads: a field that is there already belongs to a page kept ready. */
export function haltTippenFest(): void {
  bisDerBriefSteht = new AbortController();
  fange(
    (neu) => (eigenes += neu),
    bisDerBriefSteht.signal,
    // There is no letter, and perhaps another attempt.
    (e) => e.target instanceof HTMLButtonElement || document.querySelector(".qd-leer button") !== null,
  );
}

/**
 * The letter stands. `hier` gets what was typed in its window, `dort` what was typed in the other one. That comes
 * later and in pieces, but belongs before everything else.
 */
export function holeVorgetipptes(
  token: string,
  hier: (text: string) => void,
  dort: (text: string) => void,
): () => void {
  bisDerBriefSteht?.abort();
  if (eigenes) hier(eigenes);
  eigenes = "";
  const k = kanal(token);
  k.onmessage = (e: MessageEvent<string>) => dort(e.data);
  k.postMessage("");
  return () => k.close();
}
