import { useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { fristAus, fristtext, heute } from "../grund/frist";
import { klassen } from "../grund/text";
import { TAG_MS, useHeute, utcTag } from "../grund/zeit";
import { neuGetippt } from "./Feld";
import { Ikone } from "./Ikone";
import { Symbolknopf } from "./Knopf";
import { Monat } from "./Monat";
import "./Fristfeld.css";

/**
 * A due date, or another day, to type ("morgen", "fr", "24.12.") or to pick. One that can't be read keeps its form
 * from being sent.
 */
export function Fristfeld({
  wert,
  onWert,
  id,
  name = "Frist",
  muss = false,
  vergangen = false,
  ab: seit,
}: {
  wert: number | null;
  onWert: (ms: number | null) => void;
  name?: string;
  /** There is always a day: an empty field goes back to it. */
  muss?: boolean;
  /** It is a day gone by that is looked for. */
  vergangen?: boolean;
  /** Weekdays and dates without a year count from this day instead of today. */
  ab?: number | undefined;
  /** For a label of its own; without it the field names itself. */
  id?: string;
}) {
  const kennung = useId();
  const kasten = useRef<HTMLDivElement>(null);
  const blatt = useRef<HTMLDivElement>(null);
  const feld = useRef<HTMLInputElement>(null);
  // Null while nothing is being typed.
  const [text, setText] = useState<string | null>(null);
  const [offen, setOffen] = useState(false);
  const ab = heute(useHeute());
  const gelesen = text?.trim() ? fristAus(text, undefined, vergangen ? -1 : 1, seit) : null;
  const unklar = Boolean(text?.trim()) && gelesen === null;
  useLayoutEffect(
    () =>
      feld.current!.setCustomValidity(
        unklar ? "Das Datum ist unklar. Schreib es wie „24.12.“ oder „fr“." : "",
      ),
    [unklar],
  );

  const waehle = (ms: number | null) => {
    setOffen(false);
    setText(null);
    onWert(ms);
    feld.current?.focus();
  };
  const uebernimm = () => {
    if (text === null || unklar) return;
    setText(null);
    if (gelesen !== wert && !(muss && gelesen === null)) onWert(gelesen);
  };
  useLayoutEffect(() => {
    if (!offen) return;
    const b = blatt.current!;
    b.showPopover();
    const r = kasten.current!.getBoundingClientRect();
    const unten = r.bottom + 4 + b.offsetHeight < innerHeight;
    b.style.left = `${Math.max(8, Math.min(r.left, innerWidth - b.offsetWidth - 8))}px`;
    b.style.top = `${unten ? r.bottom + 4 : Math.max(8, r.top - b.offsetHeight - 4)}px`;
    b.querySelector<HTMLElement>(".qd-monat [tabindex='0']")?.focus();
  }, [offen]);
  const oeffne = () => setOffen(true);
  // Whoever goes on typing begins anew.
  useEffect(() => {
    if (document.activeElement === feld.current) feld.current?.select();
  }, [wert]);
  const nahe: [string, number | null][] = [
    ["Heute", ab],
    ...((vergangen
      ? [
          ["Gestern", ab - TAG_MS],
          ["Vor einer Woche", ab - 7 * TAG_MS],
        ]
      : [
          ["Morgen", ab + TAG_MS],
          ["Nächste Woche", fristAus("nächste woche")],
        ]) as [string, number][]),
    ...(muss ? [] : [[vergangen ? "Kein Datum" : "Keine Frist", null] as [string, null]]),
  ];
  return (
    <div ref={kasten} className={klassen("qd-frist", unklar && "qd-frist-unklar")}>
      <Ikone name="calendar-blank" />
      <input
        ref={feld}
        id={id}
        aria-label={id ? undefined : name}
        aria-invalid={unklar}
        aria-describedby={kennung}
        placeholder={vergangen ? "beliebig" : `${name}: morgen, fr, 24.12.`}
        value={text ?? (wert === null ? "" : fristtext(wert, ab))}
        title={wert === null ? undefined : utcTag(wert)}
        {...neuGetippt}
        onChange={(e) => setText(e.target.value)}
        onBlur={uebernimm}
        onKeyDown={(e) => {
          if (e.key === "Enter") {
            uebernimm();
          } else if (e.key === "Escape" && text !== null) {
            e.preventDefault();
            e.stopPropagation();
            setText(null);
          } else if (e.key === "ArrowDown") {
            e.preventDefault();
            oeffne();
          }
        }}
      />
      <span id={kennung} className="qd-frist-gelesen" aria-live="polite">
        {gelesen !== null ? utcTag(gelesen) : unklar ? "unklar" : ""}
      </span>
      {/* The keyboard gets there with the arrow down, and from the day straight on to the time. */}
      <Symbolknopf
        symbol="caret-down"
        titel={`${name} wählen`}
        tabIndex={-1}
        aria-expanded={offen}
        onClick={oeffne}
      />
      {offen && (
        <div
          ref={blatt}
          popover="auto"
          className="qd-frist-blatt"
          role="dialog"
          aria-label={`${name} wählen`}
          onToggle={(e) => e.newState === "closed" && setOffen(false)}
          onKeyDown={(e) => {
            if (e.key !== "Escape") return;
            e.preventDefault(); // else it closes the dialogue around it as well
            e.stopPropagation();
            blatt.current?.hidePopover();
          }}
        >
          <div className="qd-frist-nahe">
            {nahe.map(([t, ms]) => (
              <button key={t} type="button" onClick={() => waehle(ms)}>
                {t}
              </button>
            ))}
          </div>
          <Monat gewaehlt={wert} heute={ab} onWahl={waehle} />
        </div>
      )}
    </div>
  );
}
