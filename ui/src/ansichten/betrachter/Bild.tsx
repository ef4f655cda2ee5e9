import { useLayoutEffect, useRef, useState } from "react";
import { klassen } from "../../grund/text";
import type { Dokumentansicht } from "../../typenDienste";
import { GROESSTER, KLEINSTER, Werkzeuge, Zoom } from "./Werkzeuge";

type Bilddaten = Extract<Dokumentansicht, { art: "bild" }>["bild"];

/** A picture as large as the window, or as large as the user wants it. */
export function Bild({
  name,
  bild,
  onKlage,
}: {
  name: string;
  bild: Bilddaten;
  onKlage: (text: string) => void;
}) {
  const rahmen = useRef<HTMLDivElement>(null);
  const [mass, setMass] = useState<{ breite: number; hoehe: number } | null>(null);
  const [platz, setPlatz] = useState({ breite: 1, hoehe: 1 });
  const [eigener, setEigener] = useState<number | null>(null);
  useLayoutEffect(() => {
    const messe = () => {
      const r = rahmen.current!;
      setPlatz({ breite: r.clientWidth, hoehe: r.clientHeight });
    };
    messe();
    const waechter = new ResizeObserver(messe);
    waechter.observe(rahmen.current!);
    return () => waechter.disconnect();
  }, []);
  // Small pictures are not blown up.
  const passend = mass ? Math.min(1, platz.breite / mass.breite, platz.hoehe / mass.hoehe) : 1;
  const zoom = eigener ?? passend;

  // The place under the pointer stays where it is.
  const fest = useRef<{ x: number; y: number; ex: number; ey: number } | null>(null);
  const setze = (neu: number, e?: { clientX: number; clientY: number }) => {
    const r = rahmen.current!;
    const kasten = r.getBoundingClientRect();
    const x = e ? e.clientX - kasten.left : r.clientWidth / 2;
    const y = e ? e.clientY - kasten.top : r.clientHeight / 2;
    const b = r.firstElementChild!.getBoundingClientRect();
    fest.current = {
      x,
      y,
      ex: (x + kasten.left - b.left) / (b.width || 1),
      ey: (y + kasten.top - b.top) / (b.height || 1),
    };
    setEigener(Math.min(GROESSTER, Math.max(KLEINSTER, neu)));
  };
  useLayoutEffect(() => {
    const f = fest.current;
    const r = rahmen.current!;
    if (!f) return;
    fest.current = null;
    const b = r.firstElementChild!.getBoundingClientRect();
    const kasten = r.getBoundingClientRect();
    r.scrollLeft += b.left - kasten.left + f.ex * b.width - f.x;
    r.scrollTop += b.top - kasten.top + f.ey * b.height - f.y;
  }, [eigener]);
  const setzeAktuell = useRef(setze);
  setzeAktuell.current = setze;
  const aktuell = useRef(zoom);
  aktuell.current = zoom;
  useLayoutEffect(() => {
    const r = rahmen.current!;
    const rad = (e: WheelEvent) => {
      if (!e.ctrlKey) return;
      e.preventDefault();
      setzeAktuell.current(aktuell.current * Math.exp(-e.deltaY / 400), e);
    };
    r.addEventListener("wheel", rad, { passive: false });
    return () => r.removeEventListener("wheel", rad);
  }, []);
  return (
    <>
      <Werkzeuge>
        {mass && (
          <small>
            {mass.breite} × {mass.hoehe}
          </small>
        )}
        <Zoom zoom={zoom} onZoom={setze} eingepasst={eigener === null} onEinpassen={() => setEigener(null)} />
      </Werkzeuge>
      <div ref={rahmen} className={klassen("qd-bildrahmen", mass && "qd-da")} tabIndex={0} data-fokus>
        <img
          src={`data:${bild.art};base64,${bild.daten}`}
          alt={name}
          draggable={false}
          style={mass ? { width: mass.breite * zoom, height: mass.hoehe * zoom } : undefined}
          onLoad={(e) =>
            setMass({ breite: e.currentTarget.naturalWidth, hoehe: e.currentTarget.naturalHeight })
          }
          onError={() => onKlage("Das Bild ist beschädigt.")}
          onDoubleClick={(e) => (eigener === null ? setze(1, e) : setEigener(null))}
        />
      </div>
    </>
  );
}
