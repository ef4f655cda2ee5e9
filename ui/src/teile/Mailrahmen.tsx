import { memo, useEffect, useMemo, useRef, useState } from "react";
import { maildokument } from "../grund/mailhtml";
import "./Mailrahmen.css";

const HOECHSTENS = 20_000;

/** Shows foreign HTML in a frame without scripts, as high as its content. */
export const Mailrahmen = memo(function Mailrahmen({ html }: { html: string }) {
  const rahmen = useRef<HTMLIFrameElement>(null);
  const [hoehe, setHoehe] = useState(120);
  const dokument = useMemo(() => maildokument(html), [html]);

  useEffect(() => {
    const r = rahmen.current!;
    let waechter: ResizeObserver | undefined;
    let schritt = 0;
    let gleiche = 0;
    const miss = () => {
      const dok = r.contentDocument;
      if (!dok?.body) return;
      const wurzel = dok.documentElement;
      const inhalt = Math.max(wurzel.getBoundingClientRect().height, dok.body.scrollHeight);
      const querbalken = r.clientHeight - wurzel.clientHeight;
      const neu = Math.min(HOECHSTENS, Math.ceil(inhalt) + querbalken);
      // Content that is sized by its window grows with the frame, by the same step each time.
      gleiche = neu - r.clientHeight === schritt ? gleiche + 1 : 0;
      schritt = neu - r.clientHeight;
      if (schritt && gleiche < 3) setHoehe(neu);
    };
    const beobachte = () => {
      waechter?.disconnect();
      const wurzel = r.contentDocument?.documentElement;
      if (!wurzel) return;
      waechter = new ResizeObserver(miss);
      waechter.observe(wurzel);
      miss();
    };
    r.addEventListener("load", beobachte);
    beobachte();
    return () => {
      r.removeEventListener("load", beobachte);
      waechter?.disconnect();
    };
  }, [dokument]);

  return (
    <iframe
      ref={rahmen}
      className="qd-mailrahmen"
      title="Text der Nachricht"
      sandbox="allow-same-origin allow-popups"
      srcDoc={dokument}
      style={{ height: hoehe }}
    />
  );
});
