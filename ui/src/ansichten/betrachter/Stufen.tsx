import {
  memo,
  useEffect,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
} from "react";
import { flushSync } from "react-dom";
import { klassen } from "../../grund/text";
import { haltePlatz } from "./platz";

interface StufenEigenschaften {
  klasse: string;
  /** About how many lines each part has. Must stay the same list as long as the document does. */
  zeilen: readonly number[];
  stufe: (nummer: number) => ReactNode;
}

/** How far from what is seen the text already stands, in pixels. */
const VORAUS = 1500;

interface StufeEigenschaften {
  nummer: number;
  zeilen: number;
  /** What is far away is as high as it was, or as high as is to be expected. */
  fern: boolean;
  hoehe: number | undefined;
  stufe: ((nummer: number) => ReactNode) | null;
}

const Stufe = memo(({ nummer, zeilen, fern, hoehe, stufe }: StufeEigenschaften) => (
  <div
    className={klassen("qd-stufe", fern && "qd-fern")}
    style={{ "--zeilen": zeilen, height: hoehe } as CSSProperties}
  >
    {stufe?.(nummer)}
  </div>
));

/** The parts that the selection touches, first and last. */
function gewaehlte(blatt: HTMLElement): readonly [number, number] {
  const wahl = getSelection();
  const bereich = wahl?.rangeCount ? wahl.getRangeAt(0) : null;
  if (!bereich?.intersectsNode(blatt)) return [0, -1];
  const alle = blatt.children;
  /** The first part that begins behind the selection's start, or its end. */
  const erste = (dahinter: (lage: number) => boolean) => {
    let von = 0;
    let bis = alle.length;
    while (von < bis) {
      const mitte = (von + bis) >> 1;
      if (dahinter(bereich.comparePoint(alle[mitte]!, 0))) bis = mitte;
      else von = mitte + 1;
    }
    return von;
  };
  return [Math.max(0, erste((lage) => lage >= 0) - 1), erste((lage) => lage > 0) - 1];
}

/**
 * A long text of which only that stands in the page which is seen or selected. The rest is as much empty paper as it
 * takes, so that one gets to any place at once.
 */
export function Stufen({ klasse, zeilen, stufe }: StufenEigenschaften) {
  const [nahe, setNahe] = useState<ReadonlySet<number>>(() => new Set([0]));
  const [wahl, setWahl] = useState<readonly [number, number]>([0, -1]);
  const gemessen = useRef(new Map<number, number>());
  const blatt = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const rolle = blatt.current!.parentElement!;
    const alle = [...blatt.current!.children];
    const nummer = new Map(alle.map((e, i) => [e, i]));

    const sicht = new IntersectionObserver(
      (neue) =>
        setNahe((alte) => {
          const jetzt = new Set(alte);
          for (const e of neue) jetzt[e.isIntersecting ? "add" : "delete"](nummer.get(e.target)!);
          return jetzt;
        }),
      { root: rolle, rootMargin: `${VORAUS}px` },
    );

    alle.forEach((e) => sicht.observe(e));
    const lass = haltePlatz(rolle, blatt.current!, zeilen, gemessen.current);
    return () => {
      sicht.disconnect();
      lass();
    };
  }, [zeilen]);

  useEffect(() => {
    const fenster = blatt.current!.closest("dialog")!;
    // Everything means what one hasn't scrolled to, either, and nothing beside the document.
    const markiereAlles = (e: globalThis.KeyboardEvent) => {
      if (!(e.ctrlKey || e.metaKey) || e.key.toLowerCase() !== "a") return;
      e.preventDefault();
      flushSync(() => setWahl([0, zeilen.length - 1]));
      getSelection()?.selectAllChildren(blatt.current!);
    };
    const folge = () => {
      const [von, bis] = gewaehlte(blatt.current!);
      setWahl((alt) => (alt[0] === von && alt[1] === bis ? alt : [von, bis]));
    };
    fenster.addEventListener("keydown", markiereAlles);
    document.addEventListener("selectionchange", folge);
    return () => {
      fenster.removeEventListener("keydown", markiereAlles);
      document.removeEventListener("selectionchange", folge);
    };
  }, [zeilen]);

  const taste = (e: KeyboardEvent<HTMLDivElement>) => {
    if (e.shiftKey || e.altKey || (e.key !== "Home" && e.key !== "End")) return;
    e.preventDefault();
    e.currentTarget.scrollTop = e.key === "End" ? e.currentTarget.scrollHeight : 0;
  };

  return (
    <div className="qd-rolle" tabIndex={0} data-fokus onKeyDown={taste}>
      <div ref={blatt} className={klasse}>
        {zeilen.map((z, i) => {
          const fern = !nahe.has(i);
          const gewaehlt = i >= wahl[0] && i <= wahl[1];
          return (
            <Stufe
              key={i}
              nummer={i}
              zeilen={z}
              fern={fern}
              hoehe={fern ? gemessen.current.get(i) : undefined}
              stufe={!fern || gewaehlt ? stufe : null}
            />
          );
        })}
      </div>
    </div>
  );
}
