// There are more ways for a message to keep the window from answering than anybody knows. Which one it was is noted
// before it is laid out: after such an end it comes back as plain text.

import { liesSeite, merkeSeite, vergissSeite } from "./seitenspeicher";

/** A letter that quotes the message names its pictures in another way. */
const BILDNAME = /qd:\d+|\/briefbild\/[0-9a-f]+\/\d+/g;

function schluessel(roh: string): string {
  const html = roh.replace(BILDNAME, "");
  let summe = 0;
  for (let i = 0; i < html.length; i += Math.ceil(html.length / 4096))
    summe = (Math.imul(summe, 31) + html.charCodeAt(i)) | 0;
  return `halt.${html.length}.${summe}`;
}

/**
 * Whether this window's former page ended with it, or another one did before. What a page begins with is noted in the
 * window's own storage: that outlives the page, but not the window. So a text isn't blamed when somebody has ended the
 * whole program.
 */
export function hieltAn(html: string): boolean {
  const marke = schluessel(html);
  if (liesSeite(marke, false)) return true;
  const seite = sessionStorage.getItem(marke);
  const war = seite !== null && seite !== String(performance.timeOrigin);
  if (war) merkeSeite(marke, true);
  return war;
}

export function beginntMit(html: string): void {
  vergissSeite(schluessel(html)); // somebody wants to see it all the same
  sessionStorage.setItem(schluessel(html), String(performance.timeOrigin));
}

export function kamDurch(html: string): void {
  vergissSeite(schluessel(html));
  sessionStorage.removeItem(schluessel(html));
}

/** Whoever has been shown for so long doesn't hold the window. */
const DURCH_MS = 2000;

/**
 * Notes that this is shown until it has come through, with all its pictures: those from the net may come late, and
 * they may be what fills the memory. Returns what to do when it goes.
 */
export function begleite(html: string, istGanzDa: () => boolean): () => void {
  beginntMit(html);
  let warDa = false;
  const durch = () => {
    clearInterval(uhr);
    kamDurch(html);
  };
  const uhr = setInterval(() => {
    if (warDa) durch();
    else warDa = istGanzDa();
  }, DURCH_MS / 2);
  window.addEventListener("pagehide", durch);
  return () => {
    window.removeEventListener("pagehide", durch);
    durch();
  };
}
