import { useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { klassen } from "../../grund/text";
import { Knopf } from "../../teile/Knopf";

/** Keeps one height while its content arrives, so that the message below it stays where it is being read. */
export function Stillstand({ an, children }: { an: boolean; children: ReactNode }) {
  const flaeche = useRef<HTMLDivElement>(null);
  const [ganz, setGanz] = useState(false);
  const [mehr, setMehr] = useState(false);
  const fest = an && !ganz;
  useLayoutEffect(() => {
    const f = flaeche.current!;
    const miss = () => setMehr(fest && f.scrollHeight > f.clientHeight + 1);
    miss();
    const waechter = new ResizeObserver(miss);
    for (const teil of [f, ...f.children]) waechter.observe(teil);
    return () => waechter.disconnect();
  }, [fest, children]);
  return (
    <div className="qd-stillstand">
      <div ref={flaeche} className={klassen("qd-hilfe-stand", fest && "qd-fest", mehr && "qd-mehr")}>
        {children}
      </div>
      {mehr && (
        <Knopf klein art="leise" symbol="caret-down" onClick={() => setGanz(true)}>
          Ganz zeigen
        </Knopf>
      )}
    </div>
  );
}
