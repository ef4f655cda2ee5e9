import { memo, useEffect, useRef, useState, type ReactNode } from "react";
import { flushSync } from "react-dom";

interface StufenEigenschaften {
  klasse: string;
  /** How many there are; each is a part of some pages. */
  anzahl: number;
  /** Must stay the same function as long as the document does. */
  stufe: (nummer: number) => ReactNode;
}

const Stufe = memo(({ nummer, stufe }: { nummer: number; stufe: (nummer: number) => ReactNode }) => (
  <div className="qd-stufe">{stufe(nummer)}</div>
));

/** A long text that comes into being while one reads. What is far away costs no painting. */
export function Stufen({ klasse, anzahl, stufe }: StufenEigenschaften) {
  const [da, setDa] = useState(1);
  const blatt = useRef<HTMLDivElement>(null);
  const ende = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (da >= anzahl) return;
    const naht = new IntersectionObserver(([e]) => e!.isIntersecting && setDa((n) => n + 1), {
      root: blatt.current!.parentElement,
      rootMargin: "3000px",
    });
    naht.observe(ende.current!);
    return () => naht.disconnect();
  }, [da, anzahl]);
  useEffect(() => {
    // Everything means what one hasn't scrolled to, either, and nothing beside the document.
    const markiereAlles = (e: KeyboardEvent) => {
      if (!(e.ctrlKey || e.metaKey) || e.key.toLowerCase() !== "a") return;
      e.preventDefault();
      flushSync(() => setDa(anzahl));
      getSelection()?.selectAllChildren(blatt.current!);
    };
    const fenster = blatt.current!.closest("dialog")!;
    fenster.addEventListener("keydown", markiereAlles);
    return () => fenster.removeEventListener("keydown", markiereAlles);
  }, [anzahl]);
  return (
    <div className="qd-rolle" tabIndex={0} data-fokus>
      <div ref={blatt} className={klasse}>
        {Array.from({ length: Math.min(da, anzahl) }, (_, i) => (
          <Stufe key={i} nummer={i} stufe={stufe} />
        ))}
      </div>
      <div ref={ende} />
    </div>
  );
}
