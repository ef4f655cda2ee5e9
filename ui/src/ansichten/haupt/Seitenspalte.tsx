import {
  Suspense,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type PointerEvent,
  type ReactNode,
} from "react";
import { speicher, useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { verlaesst } from "../../grund/verlassen";
import "./Seitenspalte.css";

/** Who is on the way to somewhere else opens nothing: the pointer has to rest here, as far as a hand is still. */
const WARTEZEIT = 300;
const ZITTERN = 6;
/** What leads somewhere. */
const ZIELE = ".qd-ordner, .qd-seitenliste button";

/** So little room is left by a zoom of 200 % in a small window: every side bar folds. */
const wenigPlatz = matchMedia("(max-width: 699px)");
const eng = speicher(wenigPlatz.matches);
wenigPlatz.addEventListener("change", () => eng.setze(wenigPlatz.matches));

/** The side bar of a view. One that folds shows its symbols in a narrow window, and all of it when it is used. */
export function Seitenspalte({ faltet: immer, children }: { faltet?: boolean; children: ReactNode }) {
  const faltet = useSpeicher(eng) || immer;
  const [auf, setAuf] = useState(false);
  const inhalt = useRef<HTMLDivElement>(null);
  const uhr = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** Where the pointer rests. Null: whoever has chosen something is done here until they come again. */
  const ruhe = useRef<{ x: number; y: number } | null>(null);
  const setze = (neu: boolean, nach = 0) => {
    clearTimeout(uhr.current);
    uhr.current = setTimeout(() => setAuf(neu), nach);
  };
  const warte = ({ clientX: x, clientY: y }: PointerEvent) => {
    ruhe.current = { x, y };
    setze(true, WARTEZEIT);
  };
  useEffect(() => {
    // While something is dragged the pointer neither enters nor leaves.
    const ende = () => setAuf(false);
    const daneben = (e: Event) => inhalt.current!.contains(e.target as Node) || ende();
    addEventListener("dragend", ende);
    addEventListener("pointerdown", daneben);
    return () => {
      removeEventListener("dragend", ende);
      removeEventListener("pointerdown", daneben);
      clearTimeout(uhr.current);
    };
  }, []);
  useLayoutEffect(() => {
    inhalt.current!.toggleAttribute("data-ruht", auf && ruhe.current !== null);
  }, [auf]);
  return (
    <aside className={klassen("qd-seite", faltet && (auf ? "qd-faltet qd-offen" : "qd-faltet qd-zu"))}>
      <div
        ref={inhalt}
        className="qd-seite-inhalt"
        onPointerEnter={warte}
        onPointerMove={(e) => {
          const { current: r } = ruhe;
          if (!r || Math.hypot(e.clientX - r.x, e.clientY - r.y) <= ZITTERN) return;
          if (auf) e.currentTarget.removeAttribute("data-ruht");
          else warte(e);
        }}
        onPointerLeave={() => setze(false)}
        onClick={(e) => {
          if (!e.detail || !(e.target as Element).closest(ZIELE)) return;
          ruhe.current = null;
          setze(false);
        }}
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
