import {
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
} from "react";
import { useFokusrueckgabe } from "../grund/fokus";
import { speicher, useSpeicher } from "../grund/speicher";
import { istTab } from "../grund/tasten";
import { klassen } from "../grund/text";
import { Ikone } from "./Ikone";
import "./Menue.css";

export type Menueeintrag =
  | {
      text: string;
      tu: () => unknown;
      symbol?: string;
      /** Shown instead of a symbol, such as a coloured dot. */
      vorne?: ReactNode;
      taste?: string;
      gefahr?: boolean;
      aus?: boolean;
      /** For entries that can be ticked. */
      an?: boolean;
    }
  | "trenner"
  | { ueberschrift: string };

interface Offen {
  eintraege: Menueeintrag[];
  x: number;
  y: number;
  /** Right edge to align with, for menus below a button near the right. */
  rechts?: number;
  /** The button that was clicked for it. */
  knopf?: Element;
}

const menue = speicher<Offen | null>(null);

/**
 * Opens a menu at the pointer, or below the element when a button or the keyboard asks for it.
 * Entries that must be fetched first can come as a promise; null opens nothing.
 */
export function zeigeMenue(
  e: MouseEvent | KeyboardEvent,
  eintraege: Menueeintrag[] | Promise<Menueeintrag[] | null>,
): void {
  e.preventDefault();
  e.stopPropagation();
  const knopf = e.type === "click" ? e.currentTarget : undefined;
  if (knopf && menue.lies()?.knopf === knopf) return menue.setze(null);
  // In a list the keys are for a row of it.
  const zeile = e.currentTarget.getAttribute("aria-activedescendant");
  const r = ((zeile && document.getElementById(zeile)) || e.currentTarget).getBoundingClientRect();
  const ort =
    e.type === "contextmenu" && "clientX" in e && (e.clientX || e.clientY)
      ? { x: e.clientX, y: e.clientY }
      : { x: r.left, y: r.bottom + 4, rechts: r.right };
  if (Array.isArray(eintraege)) menue.setze({ eintraege, knopf, ...ort });
  else void eintraege.then((da) => da && menue.setze({ eintraege: da, knopf, ...ort }));
}

export function Menue() {
  const offen = useSpeicher(menue);
  return offen && <Offenes key={`${offen.x},${offen.y}`} {...offen} />;
}

function Offenes({ eintraege, x, y, rechts, knopf }: Offen) {
  const kasten = useRef<HTMLDivElement>(null);
  const [ort, setOrt] = useState({ left: x, top: y });
  const schliesse = () => menue.setze(null);

  useLayoutEffect(() => {
    const { offsetWidth: b, offsetHeight: h } = kasten.current!;
    const passt = x + b < innerWidth - 8;
    const left = passt ? x : rechts === undefined ? x - b : rechts - b;
    setOrt({
      left: Math.max(8, Math.min(left, innerWidth - b - 8)),
      top: Math.max(8, Math.min(y, innerHeight - h - 8)),
    });
  }, [x, y, rechts]);

  useFokusrueckgabe(kasten);
  useEffect(() => {
    kasten.current?.querySelector("button")?.focus();
    const daneben = (e: Event) => {
      const ziel = e.target as Node;
      if (!kasten.current?.contains(ziel) && !knopf?.contains(ziel)) schliesse();
    };
    addEventListener("pointerdown", daneben, true);
    addEventListener("blur", schliesse);
    return () => {
      removeEventListener("pointerdown", daneben, true);
      removeEventListener("blur", schliesse);
    };
  }, []);

  const taste = (e: KeyboardEvent) => {
    e.stopPropagation();
    const knoepfe = [...kasten.current!.querySelectorAll<HTMLButtonElement>("button:not(:disabled)")];
    const hier = knoepfe.indexOf(document.activeElement as HTMLButtonElement);
    const gehe = (n: number) => {
      e.preventDefault();
      knoepfe[(n + knoepfe.length) % knoepfe.length]?.focus();
    };
    if (e.key === "Escape" || istTab(e)) {
      e.preventDefault();
      schliesse();
    } else if (e.key === "ArrowDown") gehe(hier + 1);
    else if (e.key === "ArrowUp") gehe(hier - 1);
    else if (e.key === "Home") gehe(0);
    else if (e.key === "End") gehe(-1);
    else if (e.key.length === 1 && e.key !== " ") {
      const reihe = [...knoepfe.slice(hier + 1), ...knoepfe.slice(0, hier + 1)];
      reihe.find((k) => k.textContent?.toLowerCase().startsWith(e.key.toLowerCase()))?.focus();
    }
  };

  return (
    <div
      ref={kasten}
      className="qd-menue"
      role="menu"
      style={ort}
      onKeyDown={taste}
      // The keyboard stays with it, also after a click on a line between two entries.
      onMouseDown={(e) => e.preventDefault()}
      onContextMenu={(e) => e.preventDefault()}
    >
      {eintraege.map((e, i) => {
        if (e === "trenner") return <hr key={i} />;
        if ("ueberschrift" in e) return <h3 key={i}>{e.ueberschrift}</h3>;
        return (
          <button
            key={i}
            type="button"
            role={e.an === undefined ? "menuitem" : "menuitemcheckbox"}
            aria-checked={e.an}
            className={klassen(e.gefahr && "qd-menue-gefahr")}
            disabled={e.aus}
            onClick={() => {
              schliesse();
              e.tu();
            }}
          >
            {e.vorne ?? <Ikone name={e.symbol ?? (e.an ? "check" : "")} />}
            <span className="qd-menue-text">{e.text}</span>
            {e.vorne !== undefined && e.an && <Ikone name="check" />}
            {e.taste && <kbd>{e.taste}</kbd>}
          </button>
        );
      })}
    </div>
  );
}
