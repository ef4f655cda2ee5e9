import { useEffect, useLayoutEffect, useRef, useState, type HTMLAttributes, type MouseEvent } from "react";
import { BILDANFANG } from "../../grund/bildbomben";
import { klassen } from "../../grund/text";
import type { Dokumentansicht } from "../../typenDienste";
import type { Mass } from "../../teile/verkleinerer";
import { fuelle, verkleinere } from "../../teile/verkleinern";
import { vorschaubild } from "./vorschaubild";
import { GROESSTER, KLEINSTER, Werkzeuge, Zoom } from "./Werkzeuge";

type Bilddaten = Extract<Dokumentansicht, { art: "bild" }>["bild"];

/** Of larger pictures a smaller version is shown: each zoom step would hold the window up. */
const GANZ_BIS = 16_000_000;
const VERKLEINERT = 4096;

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
  const [mass, setMass] = useState<Mass | null>(null);
  const [grosses, setGrosses] = useState<Mass | null>(null);
  const [fertig, setFertig] = useState(false); // no longer shown by its small preview
  // To read a large file only to learn that it is a large picture would hold the window up.
  const [ganz, setGanz] = useState(bild.daten.length <= BILDANFANG);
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
  const gezeigt = {
    style: mass ? { width: mass.breite * zoom, height: mass.hoehe * zoom } : undefined,
    onDoubleClick: (e: MouseEvent) => (eigener === null ? setze(1, e) : setEigener(null)),
  };
  return (
    <>
      <Werkzeuge>
        {mass && (
          <>
            <small>
              {mass.breite} × {mass.hoehe}
              {grosses && (fertig ? " (verkleinert gezeigt)" : " (wird noch schärfer)")}
            </small>
            <Zoom
              zoom={zoom}
              onZoom={setze}
              eingepasst={eigener === null}
              onEinpassen={() => setEigener(null)}
            />
          </>
        )}
      </Werkzeuge>
      <div ref={rahmen} className={klassen("qd-bildrahmen", mass && "qd-da")} tabIndex={0} data-fokus>
        {grosses ? (
          <Verkleinert
            bild={bild}
            name={name}
            mass={grosses}
            sichtbar={mass !== null}
            {...gezeigt}
            onZeigbar={(wie) => {
              setMass(grosses);
              setFertig(wie === "fertig");
            }}
            onBeschaedigt={() => onKlage("Das Bild ist beschädigt.")}
          />
        ) : (
          <img
            src={`data:${bild.art};base64,${ganz ? bild.daten : bild.daten.slice(0, BILDANFANG)}`}
            alt={name}
            draggable={false}
            {...gezeigt}
            onLoad={({ currentTarget: { naturalWidth: breite, naturalHeight: hoehe } }) => {
              if (breite * hoehe > GANZ_BIS) setGrosses({ breite, hoehe });
              else if (ganz) setMass({ breite, hoehe });
              else setGanz(true);
            }}
            onError={() => (ganz ? onKlage("Das Bild ist beschädigt.") : setGanz(true))}
          />
        )}
      </div>
    </>
  );
}

function Verkleinert({
  name,
  bild,
  mass,
  sichtbar,
  onZeigbar,
  onBeschaedigt,
  ...mehr
}: {
  name: string;
  bild: Bilddaten;
  mass: Mass;
  sichtbar: boolean;
  onZeigbar: (wie: "vorschau" | "fertig") => void;
  onBeschaedigt: () => void;
} & Pick<HTMLAttributes<HTMLCanvasElement>, "style" | "onDoubleClick">) {
  const flaeche = useRef<HTMLCanvasElement>(null);
  const melde = useRef({ onZeigbar, onBeschaedigt });
  melde.current = { onZeigbar, onBeschaedigt };
  useEffect(() => {
    const schluss = new AbortController();
    const zeige = (klein: ImageBitmap, wie: "vorschau" | "fertig") => {
      fuelle(flaeche.current!, klein);
      melde.current.onZeigbar(wie);
    };
    const vorschau = vorschaubild(bild.daten);
    let da = false;
    if (vorschau)
      createImageBitmap(vorschau).then(
        (klein) => !da && !schluss.signal.aborted && zeige(klein, "vorschau"),
        () => {}, // it goes without
      );
    verkleinere(bild.art, bild.daten, VERKLEINERT, schluss.signal, mass).then(
      (klein) => {
        da = true;
        if (klein) zeige(klein, "fertig");
        else melde.current.onBeschaedigt();
      },
      () => {}, // closed meanwhile
    );
    return () => schluss.abort();
  }, [bild, mass]);
  return (
    <>
      {!sichtbar && <p role="status">Das Bild ist sehr groß und wird verkleinert …</p>}
      <canvas ref={flaeche} role="img" aria-label={name} {...mehr} />
    </>
  );
}
