import { useEffect, useState, type KeyboardEvent } from "react";
import { klassen } from "../../grund/text";
import { Symbolknopf } from "../../teile/Knopf";
import { kalenderwoche, montag, monatsanfang, plusMonate, tagtext, type Tag } from "./tage";
import { WOCHENTAGE } from "./wiederholung";
import "./Monatsblatt.css";

/** A small month to jump with. */
export function Monatsblatt({
  tag,
  heute,
  von,
  bis,
  onTag,
}: {
  tag: Tag;
  heute: Tag;
  /** What the calendar shows. */
  von: Tag;
  bis: Tag;
  onTag: (tag: Tag) => void;
}) {
  const [monat, setMonat] = useState(monatsanfang(tag));
  useEffect(() => setMonat(monatsanfang(tag)), [tag]);
  const erster = montag(monat);
  const taste = (e: KeyboardEvent) => {
    const schritt = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }[e.key];
    if (!schritt) return;
    e.preventDefault();
    onTag(tag + schritt);
  };
  return (
    <div className="qd-monatsblatt">
      <header>
        <strong>{tagtext(monat, { month: "long", year: "numeric" })}</strong>
        <Symbolknopf
          symbol="caret-left"
          titel="Voriger Monat"
          onClick={() => setMonat(plusMonate(monat, -1))}
        />
        <Symbolknopf
          symbol="caret-right"
          titel="Nächster Monat"
          onClick={() => setMonat(plusMonate(monat, 1))}
        />
      </header>
      <div className="qd-monatsblatt-tage" onKeyDown={taste}>
        <i />
        {WOCHENTAGE.map(([kurz]) => (
          <i key={kurz} aria-hidden="true">
            {kurz}
          </i>
        ))}
        {Array.from({ length: 42 }, (_, i) => erster + i).map((t, i) => (
          <Tagesknopf key={t} t={t} neueWoche={i % 7 === 0}>
            <button
              type="button"
              className={klassen(
                t >= von && t <= bis && "qd-gezeigt",
                t === heute && "qd-heute",
                monatsanfang(t) !== monat && "qd-fremd",
              )}
              aria-label={tagtext(t, { weekday: "long", day: "numeric", month: "long" })}
              aria-current={t === heute ? "date" : undefined}
              aria-pressed={t === tag}
              tabIndex={t === tag || (i === 0 && monatsanfang(tag) !== monat) ? 0 : -1}
              ref={(e) => {
                // The arrow keys take the focus along.
                if (t === tag && e?.parentElement?.contains(document.activeElement)) e.focus();
              }}
              onClick={() => onTag(t)}
            >
              {tagtext(t, { day: "numeric" }).replace(".", "")}
            </button>
          </Tagesknopf>
        ))}
      </div>
    </div>
  );
}

function Tagesknopf({ t, neueWoche, children }: { t: Tag; neueWoche: boolean; children: React.ReactNode }) {
  return (
    <>
      {neueWoche && <i title={`Kalenderwoche ${kalenderwoche(t)}`}>{kalenderwoche(t)}</i>}
      {children}
    </>
  );
}
