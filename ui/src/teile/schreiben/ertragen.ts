// Pictures from the net are unpacked as they come, and may fill the memory until the window's process ends. The
// window comes back with its text, which would end it again and again.

import { useLayoutEffect, useState } from "react";
import { begleite, beginntMit, hieltAn } from "../../grund/haltemarke";
import { absatzHtml, textAusHtml } from "../../grund/text";
import { melde } from "../Meldungen";

function ohneFerneBilder(html: string): string {
  const dok = new DOMParser().parseFromString(html, "text/html");
  for (const bild of dok.querySelectorAll("img[src^=http]"))
    bild.replaceWith(`[${bild.getAttribute("alt")?.trim() || "Bild"}]`);
  return dok.body.innerHTML;
}

/** As much of a text as the window has borne so far. */
export function ertraegliches(html: string): string {
  // The window may have ended beside an empty letter, too. That is no reason to say so in each new one.
  if (!/<img|<svg|url\(/i.test(html) || !hieltAn(html)) return html;
  const ohneBilder = ohneFerneBilder(html);
  return hieltAn(ohneBilder) ? absatzHtml(textAusHtml(html)) : ohneBilder;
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
      melde("Dieser Text hat das Fenster angehalten. Deshalb fehlen jetzt Bilder darin.", "fehler");
    return begleite(anfang, istGanzDa);
  }, []);
  return anfang;
}
