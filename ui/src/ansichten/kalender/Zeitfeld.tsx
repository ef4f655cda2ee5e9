import { useEffect, useId, useLayoutEffect, useRef, useState, type KeyboardEvent } from "react";
import { klassen } from "../../grund/text";
import { TAG_MS } from "../../grund/zeit";
import { Feld, neuGetippt } from "../../teile/Feld";
import { Fristfeld } from "../../teile/Fristfeld";
import { minutentext, minuteVon, TAGESMINUTEN, tagVon, zeitpunkt, type Tag } from "./tage";
import "./Zeitfeld.css";

/** "9", "930", "9:30", "9 Uhr 30", "24 Uhr" → minutes since midnight; null for what is no time. */
export function liesUhrzeit(text: string): number | null {
  const m = /^\s*(\d{1,2})(?:\s*(?:[:.,h]|uhr)?\s*(\d{2}))?\s*(?:uhr|h)?\s*$/i.exec(text);
  if (!m) return null;
  const [stunde, minute] = [Number(m[1]), Number(m[2] ?? 0)];
  const seitMitternacht = stunde * 60 + minute;
  return minute < 60 && seitMitternacht <= TAGESMINUTEN ? seitMitternacht : null;
}

export function Datumsfeld({
  name,
  tag,
  onTag,
  ab,
}: {
  name: string;
  tag: Tag;
  onTag: (tag: Tag) => void;
  /** It can't lie before this day: "fr" is the Friday from there on. */
  ab?: Tag;
}) {
  return (
    <Fristfeld
      ab={ab === undefined ? undefined : ab * TAG_MS}
      muss
      name={name}
      wert={tag * TAG_MS}
      onWert={(ms) => ms !== null && onTag(ms / TAG_MS)}
    />
  );
}

/** A day and a time of day under one label. */
export function Zeitpunktfeld({ name, ms, onMs }: { name: string; ms: number; onMs: (ms: number) => void }) {
  const [tag, minute] = [tagVon(ms), minuteVon(ms)];
  return (
    <Feld name={name}>
      {(id) => (
        <div className="qd-zeitpunkt">
          <Fristfeld
            muss
            id={id}
            name={name}
            wert={tag * TAG_MS}
            onWert={(neu) => neu !== null && onMs(zeitpunkt(neu / TAG_MS, minute))}
          />
          <Zeitfeld
            name={`${name}, Uhrzeit`}
            minute={minute}
            onMinute={(m, tage) => onMs(zeitpunkt(tag + tage, m))}
          />
        </div>
      )}
    </Feld>
  );
}

/**
 * A time of day, typed in any usual way, chosen from a list or moved with the arrow keys. One that can't be read
 * keeps its form from being sent.
 */
export function Zeitfeld({
  name,
  minute,
  onMinute,
  ab,
}: {
  name: string;
  minute: number;
  /** `tage`: it went past midnight, to the day after or before. */
  onMinute: (minute: number, tage: number) => void;
  /** The list begins here and says how long it lasts. */
  ab?: number | undefined;
}) {
  const kennung = useId();
  const feld = useRef<HTMLInputElement>(null);
  const liste = useRef<HTMLUListElement>(null);
  const [text, setText] = useState<string | null>(null);
  const [offen, setOffen] = useState(false);
  const schritt = 30;
  const zeiten = Array.from({ length: TAGESMINUTEN / schritt }, (_, i) => (ab ?? 0) + i * schritt).filter(
    (m) => m < TAGESMINUTEN,
  );

  useLayoutEffect(() => {
    if (!offen) return;
    const r = feld.current!.getBoundingClientRect();
    const l = liste.current!;
    l.style.left = `${r.left}px`;
    l.style.top = `${r.bottom + l.offsetHeight + 8 > innerHeight ? r.top - l.offsetHeight - 4 : r.bottom + 4}px`;
    const nah = zeiten.findIndex((m) => m >= minute);
    l.scrollTop = (l.children[Math.max(0, nah)] as HTMLElement | undefined)?.offsetTop ?? 0;
    // Only when it opens: afterwards the user scrolls.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [offen]);

  useLayoutEffect(
    () => liste.current?.querySelector(".qd-an")?.scrollIntoView({ block: "nearest" }),
    [minute],
  );

  const nimm = (m: number) => {
    setText(null);
    onMinute(((m % TAGESMINUTEN) + TAGESMINUTEN) % TAGESMINUTEN, Math.floor(m / TAGESMINUTEN));
  };
  const gelesen = text === null ? minute : liesUhrzeit(text);
  const unklar = gelesen === null;
  useLayoutEffect(
    () => feld.current!.setCustomValidity(unklar ? "Die Uhrzeit ist unklar. Schreib sie wie „9:30“." : ""),
    [unklar],
  );
  // Whoever goes on typing begins anew.
  useEffect(() => {
    if (text === null && document.activeElement === feld.current) feld.current?.select();
  }, [text, minute]);
  const uebernimm = () => {
    // The end of the day is the beginning of the next one: it must not come with every key.
    if (gelesen === TAGESMINUTEN) nimm(gelesen);
    else if (!unklar) setText(null);
  };
  const taste = (e: KeyboardEvent) => {
    if (e.key === "Enter") {
      uebernimm();
      // In the open list it takes the time; the next one sends the form.
      if (offen && !e.ctrlKey) e.preventDefault();
      setOffen(false);
    } else if (offen && (e.key === "ArrowDown" || e.key === "ArrowUp")) {
      e.preventDefault();
      const naechste =
        e.key === "ArrowDown" ? zeiten.find((m) => m > minute) : zeiten.findLast((m) => m < minute);
      if (naechste !== undefined) nimm(naechste);
    } else if (e.key === "ArrowDown" || e.key === "ArrowUp") {
      e.preventDefault();
      const weiter = e.key === "ArrowDown" ? 15 : -15;
      nimm(minute % 15 ? Math[weiter > 0 ? "ceil" : "floor"](minute / 15) * 15 : minute + weiter);
    } else if (e.key === "Escape" && (offen || unklar)) {
      e.preventDefault();
      e.stopPropagation();
      setOffen(false);
      if (unklar) setText(null);
    }
  };
  return (
    <span className="qd-zeitfeld">
      <input
        ref={feld}
        className="qd-eingabe"
        aria-label={name}
        autoComplete="off"
        inputMode="numeric"
        value={text ?? minutentext(minute)}
        aria-invalid={unklar}
        {...neuGetippt}
        onClick={() => setOffen(true)}
        onChange={(e) => {
          setText(e.target.value);
          setOffen(false);
          const m = liesUhrzeit(e.target.value);
          if (m !== null && m < TAGESMINUTEN) onMinute(m, 0);
        }}
        onBlur={() => {
          if (text?.trim()) uebernimm();
          else setText(null);
          setOffen(false);
        }}
        onKeyDown={taste}
      />
      {offen && (
        <ul ref={liste} id={kennung} className="qd-zeitliste" aria-hidden="true">
          {zeiten.map((m) => (
            <li
              key={m}
              className={klassen(m === minute && "qd-an")}
              onPointerDown={(e) => {
                e.preventDefault();
                nimm(m);
                setOffen(false);
              }}
            >
              {minutentext(m)}
              {ab !== undefined && <small>{dauertext(m - ab)}</small>}
            </li>
          ))}
        </ul>
      )}
    </span>
  );
}

function dauertext(minuten: number): string {
  if (minuten < 60) return `${minuten} min`;
  return `${(minuten / 60).toLocaleString("de-DE")} h`;
}
