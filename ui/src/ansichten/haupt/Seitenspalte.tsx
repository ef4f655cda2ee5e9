import { Suspense, useEffect, useRef, useState, type ReactNode } from "react";
import { speicher, useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { verlaesst } from "../../grund/verlassen";
import "./Seitenspalte.css";

/** Who only passes by on the way to the rail opens nothing. */
const WARTEZEIT = 300;

/** So little room is left by a zoom of 200 % in a small window: every side bar folds. */
const wenigPlatz = matchMedia("(max-width: 699px)");
const eng = speicher(wenigPlatz.matches);
wenigPlatz.addEventListener("change", () => eng.setze(wenigPlatz.matches));

/** The side bar of a view. One that folds shows its symbols in a narrow window, and all of it when it is used. */
export function Seitenspalte({ faltet: immer, children }: { faltet?: boolean; children: ReactNode }) {
  const faltet = useSpeicher(eng) || immer;
  const [auf, setAuf] = useState(false);
  const uhr = useRef<ReturnType<typeof setTimeout>>(undefined);
  const setze = (neu: boolean, nach = 0) => {
    clearTimeout(uhr.current);
    uhr.current = setTimeout(() => setAuf(neu), nach);
  };
  useEffect(() => {
    // While something is dragged the pointer neither enters nor leaves.
    const ende = () => setAuf(false);
    addEventListener("dragend", ende);
    return () => {
      removeEventListener("dragend", ende);
      clearTimeout(uhr.current);
    };
  }, []);
  return (
    <aside className={klassen("qd-seite", faltet && (auf ? "qd-faltet qd-offen" : "qd-faltet qd-zu"))}>
      <div
        className="qd-seite-inhalt"
        onPointerEnter={() => setze(true, WARTEZEIT)}
        onPointerLeave={() => setze(false)}
        onDragEnter={() => setze(true)}
        onDragLeave={(e) => verlaesst(e) && setze(false)}
        onFocus={(e) => e.target.matches(":focus-visible") && setze(true)}
        onBlur={(e) => !e.currentTarget.contains(e.relatedTarget) && setze(false)}
      >
        <Suspense>{children}</Suspense>
      </div>
    </aside>
  );
}
