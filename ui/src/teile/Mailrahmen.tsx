import { memo, useLayoutEffect, useMemo, useRef, useState } from "react";
import { beginntMit, begleite, hieltAn } from "../grund/haltemarke";
import { bildplatz, GROSSES, istGross, maildokument } from "../grund/mailhtml";
import { useSpeicher } from "../grund/speicher";
import { dunkel } from "../grund/thema";
import { absatzHtml, klassen, textAusHtml } from "../grund/text";
import { Symbolknopf } from "./Knopf";
import { kleinereAdresse } from "./verkleinern";
import "./Mailrahmen.css";

const HOECHSTENS = 20_000;
/** So often in a row a frame follows a content that follows the frame. */
const FOLGEN = 4;
/** Pictures of this size count readers; nobody misses them. */
const ZAEHLPIXEL = 3;

/** A remote picture that did not come leaves a quiet box instead of the sign for a broken one. */
function ersetzeFehlendeBilder(dok: Document): void {
  const fehlende = [...dok.querySelectorAll("img")].filter(
    (bild) => bild.complete && !bild.naturalWidth && bild.getAttribute("src"),
  );
  // All are measured before the first one goes: otherwise the browser lays out the message anew for each.
  const masse = fehlende.map((bild) => {
    const { width, height } = bild.getBoundingClientRect();
    return Math.min(Math.max(bild.width, width), Math.max(bild.height, height));
  });
  for (const [i, bild] of fehlende.entries()) {
    if (masse[i]! > ZAEHLPIXEL || bild.alt) bild.replaceWith(bildplatz(dok, bild));
    else bild.remove();
  }
}

/** Twice as wide as a message is at most, for screens that are finer than that. */
const BILDBREITE = 1840;

async function setzeGrosseEin(dok: Document, grosse: readonly string[], abbruch: AbortSignal): Promise<void> {
  for (const bild of dok.querySelectorAll(`img[${GROSSES}]:not([src])`)) {
    const adresse = grosse[Number(bild.getAttribute(GROSSES))];
    await new Promise((weiter) => setTimeout(weiter)); // a click comes between two of them
    if (abbruch.aborted) return;
    const klein =
      adresse && istGross(adresse) ? await kleinereAdresse(adresse, BILDBREITE, abbruch) : adresse;
    if (klein) bild.setAttribute("src", klein);
    else bild.replaceWith(bildplatz(dok, bild));
  }
}

const geschrieben = new WeakMap<Document, string>();

/**
 * Answers whether the frame didn't show it yet. An address or a `srcdoc` would come some pictures later, since the
 * browser asks the program first whether the frame may go there.
 */
function schreibe(rahmen: HTMLIFrameElement, html: string): boolean {
  const dok = rahmen.contentDocument!;
  if (geschrieben.get(dok) === html) return false;
  dok.open();
  dok.write(html);
  dok.close();
  geschrieben.set(dok, html);
  return true;
}

const KEINE: readonly string[] = [];

/** Shows foreign HTML in a frame without scripts, as high as its content. `bilder`: as for `maildokument`. */
export const Mailrahmen = memo(function Mailrahmen({
  html,
  bilder = KEINE,
}: {
  html: string;
  bilder?: readonly string[];
}) {
  const imDunkeln = useSpeicher(dunkel);
  const [wieGesendet, setWieGesendet] = useState(false);
  const rahmen = useRef<HTMLIFrameElement>(null);
  const [hoehe, setHoehe] = useState(120);
  const [trotzdem, setTrotzdem] = useState("");
  const alsText = useMemo(() => html !== trotzdem && hieltAn(html), [html, trotzdem]);
  const dokument = useMemo(() => {
    if (!alsText) beginntMit(html);
    return maildokument(alsText ? absatzHtml(textAusHtml(html)) : html, imDunkeln && !wieGesendet, bilder);
  }, [html, alsText, imDunkeln, wieGesendet, bilder]);
  const hell = !imDunkeln || dokument.gestaltet || wieGesendet;

  useLayoutEffect(() => {
    if (alsText) return;
    return begleite(html, () => rahmen.current?.contentDocument?.readyState === "complete");
  }, [html, alsText, dokument]);

  useLayoutEffect(() => {
    const r = rahmen.current!;
    let waechter: ResizeObserver | undefined;
    let breite = 0;
    let bilder = 0;
    let folge = 0;
    const miss = () => {
      const dok = r.contentDocument;
      if (!dok?.body) return;
      const wurzel = dok.documentElement;
      const inhalt = Math.max(wurzel.getBoundingClientRect().height, dok.body.scrollHeight);
      const querbalken = r.clientHeight - wurzel.clientHeight;
      const neu = Math.min(HOECHSTENS, Math.ceil(inhalt) + querbalken);
      const geladen = [...dok.images].filter((b) => b.complete).length;
      // Where only the frame changes and the height goes on doing so, the content is sized by its window.
      if (r.clientWidth !== breite || geladen !== bilder) folge = 0;
      else if (neu !== r.clientHeight) folge++;
      breite = r.clientWidth;
      bilder = geladen;
      const passt = inhalt + querbalken <= HOECHSTENS && folge < FOLGEN;
      wurzel.style.setProperty("overflow-y", passt ? "hidden" : "auto", "important");
      if (folge < FOLGEN) setHoehe(neu);
    };
    const beobachte = () => {
      waechter?.disconnect();
      const wurzel = r.contentDocument?.documentElement;
      if (!wurzel) return;
      waechter = new ResizeObserver(miss);
      waechter.observe(wurzel);
      miss();
    };
    const abbruch = new AbortController();
    const fertig = () => {
      const dok = r.contentDocument;
      if (dok) ersetzeFehlendeBilder(dok);
      if (dok) setzeGrosseEin(dok, dokument.grosse, abbruch.signal).catch(() => undefined);
      beobachte();
    };
    r.addEventListener("load", fertig);
    if (!schreibe(r, dokument.html) && r.contentDocument?.querySelector(`img[${GROSSES}]`))
      fertig(); // the view has come back
    else beobachte();
    return () => {
      abbruch.abort();
      r.removeEventListener("load", fertig);
      waechter?.disconnect();
    };
  }, [dokument]);

  return (
    <div className={klassen("qd-mail", hell && "qd-mail-hell", dokument.gestaltet && "qd-mail-gestaltet")}>
      {imDunkeln && !dokument.gestaltet && (
        <Symbolknopf
          className="qd-mail-farben"
          symbol={wieGesendet ? "moon" : "sun"}
          titel={wieGesendet ? "In den Farben des Programms zeigen" : "Zeigen wie gesendet"}
          onClick={() => setWieGesendet(!wieGesendet)}
        />
      )}
      {alsText && (
        <p className="qd-mail-als-text">
          Diese Nachricht hat das Fenster angehalten und steht deshalb nur als Text hier.{" "}
          <button type="button" className="qd-verweis" onClick={() => setTrotzdem(html)}>
            Formatiert zeigen
          </button>
        </p>
      )}
      <iframe
        ref={rahmen}
        className="qd-mailrahmen"
        title="Text der Nachricht"
        sandbox="allow-same-origin allow-popups"
        style={{ height: hoehe }}
      />
    </div>
  );
});
