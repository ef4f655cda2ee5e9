import { useEffect, useRef, useState, type KeyboardEvent } from "react";
import { klassen } from "../grund/text";
import { TAG_MS, tagesform } from "../grund/zeit";
import { Symbolknopf } from "./Knopf";
import "./Monat.css";

const titel = tagesform({ month: "long", year: "numeric" });
const voll = tagesform({ dateStyle: "full" });

/** The same day `monate` later, or the last of a shorter month. */
function spaeter(tag: number, monate: number): number {
  const d = new Date(tag);
  const letzter = new Date(Date.UTC(d.getUTCFullYear(), d.getUTCMonth() + monate + 1, 0)).getUTCDate();
  return Date.UTC(d.getUTCFullYear(), d.getUTCMonth() + monate, Math.min(d.getUTCDate(), letzter));
}

interface MonatEigenschaften {
  /** Days are UTC midnights, whatever the time zone. */
  gewaehlt: number | null;
  heute: number;
  onWahl: (tag: number) => void;
  /** Days that are marked: what another view shows. */
  bereich?: readonly [von: number, bis: number];
  /** Adds the numbers of the weeks. */
  wochennummer?: (montag: number) => number;
}

/** A small month to choose a day from, with the arrow keys as well. */
export function Monat({ gewaehlt, heute, onWahl, bereich, wochennummer }: MonatEigenschaften) {
  const [hier, setHier] = useState(gewaehlt ?? heute);
  const gitter = useRef<HTMLDivElement>(null);
  // The focus follows the arrow keys only; turning the page with the mouse leaves it alone.
  const folge = useRef(false);
  useEffect(() => setHier(gewaehlt ?? heute), [gewaehlt, heute]);
  useEffect(() => {
    if (folge.current) gitter.current?.querySelector<HTMLElement>("[tabindex='0']")?.focus();
    folge.current = false;
  }, [hier]);

  const d = new Date(hier);
  const erster = Date.UTC(d.getUTCFullYear(), d.getUTCMonth(), 1);
  const beginn = erster - ((new Date(erster).getUTCDay() + 6) % 7) * TAG_MS;
  const wochen = Array.from({ length: 6 }, (_, w) =>
    Array.from({ length: 7 }, (_, t) => beginn + (w * 7 + t) * TAG_MS),
  );
  const taste = (e: KeyboardEvent) => {
    const ziel = {
      ArrowLeft: hier - TAG_MS,
      ArrowRight: hier + TAG_MS,
      ArrowUp: hier - 7 * TAG_MS,
      ArrowDown: hier + 7 * TAG_MS,
      PageUp: spaeter(hier, -1),
      PageDown: spaeter(hier, 1),
    }[e.key];
    if (ziel === undefined) return;
    e.preventDefault();
    e.stopPropagation();
    folge.current = true;
    setHier(ziel);
  };
  return (
    <div className={klassen("qd-monat", wochennummer && "qd-monat-nummern")}>
      <header>
        <strong aria-live="polite">{titel.format(hier)}</strong>
        <Symbolknopf symbol="caret-left" titel="Voriger Monat" onClick={() => setHier(spaeter(hier, -1))} />
        <Symbolknopf symbol="caret-right" titel="Nächster Monat" onClick={() => setHier(spaeter(hier, 1))} />
      </header>
      <div
        ref={gitter}
        className="qd-monat-gitter"
        role="grid"
        aria-label={titel.format(hier)}
        onKeyDown={taste}
      >
        <div role="row">
          {wochennummer && <i />}
          {["Mo", "Di", "Mi", "Do", "Fr", "Sa", "So"].map((t) => (
            <span key={t} role="columnheader">
              {t}
            </span>
          ))}
        </div>
        {wochen.map((woche) => (
          <div key={woche[0]} role="row">
            {wochennummer && (
              <i title={`Kalenderwoche ${wochennummer(woche[0]!)}`}>{wochennummer(woche[0]!)}</i>
            )}
            {woche.map((tag) => (
              <button
                key={tag}
                type="button"
                role="gridcell"
                tabIndex={tag === hier ? 0 : -1}
                aria-selected={tag === gewaehlt}
                aria-current={tag === heute ? "date" : undefined}
                aria-label={voll.format(tag)}
                className={klassen(
                  new Date(tag).getUTCMonth() !== d.getUTCMonth() && "qd-monat-anderer",
                  bereich && tag >= bereich[0] && tag <= bereich[1] && "qd-monat-bereich",
                  tag === heute && "qd-monat-heute",
                  tag === gewaehlt && "qd-an",
                )}
                onClick={() => onWahl(tag)}
              >
                {new Date(tag).getUTCDate()}
              </button>
            ))}
          </div>
        ))}
      </div>
    </div>
  );
}
