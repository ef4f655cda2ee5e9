// A text may hold its window until that ends: by pictures from the net, which are unpacked as they come and fill the
// memory, or in ways that nobody knows. The window comes back with its text, which would end it again and again.

import { useLayoutEffect, useState } from "react";
import { begleite, beginntMit, hieltAn } from "../../grund/haltemarke";
import { absatzHtml, textAusHtml } from "../../grund/text";
import { melde } from "../Meldungen";

/** Null when there are none. */
function ohneFerneBilder(html: string): string | null {
  const dok = new DOMParser().parseFromString(html, "text/html");
  const bilder = dok.querySelectorAll("img[src^=http]");
  if (!bilder.length) return null;
  for (const bild of bilder) bild.replaceWith(`[${bild.getAttribute("alt")?.trim() || "Bild"}]`);
  return dok.body.innerHTML;
}

/** Each new letter begins like this. The window may have ended beside one, but not because of it. */
function istNeuerBrief(html: string): boolean {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const e of body.querySelectorAll("[data-qd-zitat=signatur]")) e.remove();
  return !body.textContent?.trim() && !body.querySelector("img, table");
}

/** As much of a text as the window has borne so far. */
export function ertraegliches(html: string): string {
  if (!hieltAn(html) || istNeuerBrief(html)) return html;
  const ohneBilder = ohneFerneBilder(html);
  return ohneBilder === null || hieltAn(ohneBilder) ? absatzHtml(textAusHtml(html)) : ohneBilder;
}

/** What an editor begins with. `istGanzDa`: whether it shows all of it. */
export function useErtraegliches(html: string, istGanzDa: () => boolean): string {
  const [anfang] = useState(() => {
    const text = ertraegliches(html);
    beginntMit(text);
    return text;
  });
  useLayoutEffect(() => {
    if (anfang !== html)
      melde("Dieser Text hat das Fenster angehalten. Deshalb steht er jetzt einfacher hier.", "fehler");
    return begleite(anfang, istGanzDa);
  }, []);
  return anfang;
}
