import { useEffect, useRef, type ReactNode } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen, zahl } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { Symbolknopf } from "../../teile/Knopf";
import { Teiler, useBreite } from "../../teile/Teiler";
import { Fehlerleiste, Ladebalken } from "../../teile/Zustand";
import type { Bestand, Eintrag } from "./bestand";
import "./Rahmen.css";

/**
 * A list and, beside it, what is chosen in it. Where there is room for one of them only, `offen` tells which;
 * `Zurueck` in the detail leads back.
 */
export function Rahmen({
  name,
  liste,
  detail,
  offen,
  breite: [sonst, min, max],
}: {
  /** For the page storage. */
  name: string;
  liste: ReactNode;
  detail: ReactNode;
  offen: boolean;
  breite: [sonst: number, min: number, max: number];
}) {
  const [breite, setBreite] = useBreite(`ansicht.${name}`, sonst, min, max);
  return (
    <div className="qd-rahmen">
      <div className={klassen("qd-rahmen-teile", offen && "qd-rahmen-offen")}>
        <section className="qd-rahmen-liste" style={{ width: breite }}>
          {liste}
        </section>
        <Teiler breite={breite} onBreite={setBreite} name="Breite der Liste" />
        <section className="qd-rahmen-detail">{detail}</section>
      </div>
    </div>
  );
}

export function Zurueck({ onZurueck }: { onZurueck: () => void }) {
  return (
    <Symbolknopf symbol="arrow-left" titel="Zur Liste" className="qd-rahmen-zurueck" onClick={onZurueck} />
  );
}

/** Over a list: what it shows, how many, the search and the way to a new entry. */
export function Listenkopf<E extends Eintrag>({
  bestand,
  titel,
  anzahl,
  suche,
  children,
}: {
  bestand: Bestand<E>;
  titel: string;
  anzahl: number | undefined;
  /** The name of the search field; without it there is none. */
  suche?: string;
  /** Buttons at the right. */
  children?: ReactNode;
}) {
  const fehler = useSpeicher(bestand.stand, (s) => s.fehler);
  return (
    <>
      <header className="qd-rahmen-kopf">
        <h1>{titel}</h1>
        {anzahl !== undefined && <span>{zahl(anzahl)}</span>}
        <div>{children}</div>
      </header>
      {suche && <Suche name={suche} bestand={bestand} />}
      <Ladebalken an={anzahl === undefined && !fehler} />
      <Fehlerleiste text={fehler} onErneut={bestand.lade} />
    </>
  );
}

function Suche<E extends Eintrag>({ name, bestand }: { name: string; bestand: Bestand<E> }) {
  const feld = useRef<HTMLInputElement>(null);
  const text = useSpeicher(bestand.suchtext);
  useEffect(() => {
    const taste = (e: KeyboardEvent) => {
      if (!(e.ctrlKey || e.metaKey) || e.shiftKey || e.altKey || e.key.toLowerCase() !== "f") return;
      // The search of the whole window stands back behind that of the view.
      e.preventDefault();
      e.stopImmediatePropagation();
      feld.current?.select();
    };
    addEventListener("keydown", taste, true);
    return () => removeEventListener("keydown", taste, true);
  }, []);
  return (
    <div className="qd-rahmen-suche">
      <Ikone name="magnifying-glass" />
      <input
        ref={feld}
        type="search"
        aria-label={name}
        placeholder={name}
        title={`${name} (Strg+F)`}
        value={text}
        onChange={(e) => bestand.suche(e.target.value)}
        onKeyDown={(e) => {
          if (e.key === "Escape" && text) bestand.suche("");
          else if (e.key === "ArrowDown")
            e.currentTarget.closest(".qd-rahmen-liste")?.querySelector<HTMLElement>(".qd-liste")?.focus();
          else return;
          e.preventDefault();
          e.stopPropagation();
        }}
      />
      {text && <Symbolknopf symbol="x" titel="Suche schliessen" onClick={() => bestand.suche("")} />}
    </div>
  );
}
