// Who answers types at once, while the window that they came from still has the keyboard. What it gets until then
// belongs to the letter, whose window takes no key before it has all of that.

import { befehle } from "../befehle";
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

const kanal = (token: string) => new BroadcastChannel(`qd.vortippen.${token}`);

/** From when the letter stands, for its window to get the keyboard, in milliseconds. */
const UEBERGABE = 1000;
const LAENGSTENS = 5000;

let beende = () => {};

/**
 * In the window that opens a letter. Calls `uebergeben` when the letter has the keyboard, or the user goes on here.
 * Answers how to end it when there will be none.
 */
export function tippeVor(token: string, uebergeben: () => void): () => void {
  beende(); // what follows is for the new one
  const ende = new AbortController();
  const { signal } = ende;
  const auf = { capture: true, signal };
  const genug = () => ende.abort();
  let text = "";
  signal.addEventListener("abort", uebergeben);
  const alles = new Promise<string>((weiter) => signal.addEventListener("abort", () => weiter(text)));
  const taste = (e: KeyboardEvent) => {
    if (e.key.startsWith("Arrow")) return genug(); // back at work in this window
    const neu = getippt(e);
    if (neu === null || schreibt(e.target)) return;
    e.preventDefault();
    e.stopImmediatePropagation();
    text += neu;
  };
  // Keys that were pressed here may still wait for this page when the other window has the keyboard.
  const verlassen = () => {
    if (!document.hasFocus()) void befehle.tasten_abwarten().then(genug, genug);
  };
  const schluss = () => (document.hasFocus() ? genug() : verlassen());
  addEventListener("keydown", taste, auf);
  addEventListener("blur", verlassen, auf);
  addEventListener("pointerdown", genug, auf);
  verlassen();
  const k = kanal(token);
  k.onmessage = () => {
    setTimeout(schluss, UEBERGABE);
    void alles.then((t) => k.postMessage(t));
  };
  setTimeout(schluss, LAENGSTENS);
  setTimeout(() => k.close(), 60_000); // a letter may stand long after its window was there
  return (beende = genug);
}

/** Whether another program has opened the letter. Nobody types ahead for it. */
export const istVonAussen = (token: string) => token.startsWith("mcp-");

/** In the letter's window, once it stands: all that was typed for it elsewhere. */
export function holeVorgetipptes(token: string): Promise<string> {
  const k = kanal(token);
  return new Promise<string>((weiter) => {
    k.onmessage = (e: MessageEvent<string>) => weiter(e.data);
    k.postMessage("");
    setTimeout(() => weiter(""), LAENGSTENS + UEBERGABE);
  }).finally(() => k.close());
}
