import { useEffect, useRef } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import type { Erinnerung } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { zeige } from "../haupt/weg";
import { useJetzt } from "../kalender/jetzt";
import { erinnerungen, quittiere, starteErinnerungen, zeigeErinnerungen } from "./erinnerungen";
import { wann } from "./wann";
import "./Erinnerungen.css";

/** After this the panel makes room for what lies below it; the bell stays. */
const RUHE = 10_000;

async function zeigeTag(ms: number): Promise<void> {
  zeige("kalender");
  const { gehe, tagVon } = await import("../kalender/index");
  await gehe({ tag: tagVon(ms) });
}

/** The panel in the upper right corner of every main view. */
export function Erinnerungen() {
  const { liste, offen, fehler } = useSpeicher(erinnerungen);
  const mehrere = useSpeicher(postfaecher, (p) => (p.konten?.length ?? 0) > 1);
  const jetzt = useJetzt();
  const tafel = useRef<HTMLElement>(null);
  useEffect(starteErinnerungen, []);
  useEffect(() => {
    if (!offen || fehler) return;
    const uhr = setInterval(() => {
      const t = tafel.current;
      if (!t?.matches(":hover, :focus-within")) zeigeErinnerungen(false);
    }, RUHE);
    return () => clearInterval(uhr);
  }, [offen, liste, fehler]);
  /** The next one has the focus that its button took along. */
  const lege = async (e: Erinnerung, minuten: number | null) => {
    await quittiere(e, minuten);
    tafel.current?.querySelector<HTMLElement>("li > div > button")?.focus();
  };
  if (!offen) return null;
  return (
    <section
      ref={tafel}
      className="qd-erinnerungen"
      aria-label="Erinnerungen"
      onKeyDown={(e) => e.key === "Escape" && zeigeErinnerungen(false)}
    >
      <ul aria-live="polite">
        {liste.map((e) => (
          <li key={e.schluessel} className={klassen(!e.ganztaegig && e.beginnMs <= jetzt && "qd-laeuft")}>
            <button
              type="button"
              className="qd-erinnerung"
              title="Im Kalender zeigen"
              onClick={() => void zeigeTag(e.beginnMs)}
            >
              <strong>{e.titel || "(ohne Titel)"}</strong>
              <span>{wann(e, jetzt)}</span>
              {e.ort && <span>{e.ort}</span>}
              {mehrere && <small>{e.konto}</small>}
            </button>
            <div>
              <Knopf klein symbol="clock-clockwise" onClick={() => lege(e, 5)}>
                In 5 Minuten erinnern
              </Knopf>
              <Knopf klein onClick={() => lege(e, null)}>
                Schliessen
              </Knopf>
            </div>
          </li>
        ))}
      </ul>
      {fehler && (
        <p className="qd-fehlertext" role="alert">
          {fehler}
        </p>
      )}
      <Symbolknopf symbol="caret-up" titel="Einklappen" onClick={() => zeigeErinnerungen(false)} />
    </section>
  );
}

/** Stands in the top bar while there are reminders. */
export function Erinnerungsglocke() {
  const { liste, offen } = useSpeicher(erinnerungen);
  if (!liste.length) return null;
  return (
    <button
      type="button"
      className="qd-glocke"
      aria-expanded={offen}
      aria-label={`Erinnerungen: ${liste.length}`}
      title={liste.map((e) => e.titel).join("\n")}
      onClick={() => zeigeErinnerungen(!offen)}
    >
      <Ikone name="bell-ringing" gefuellt />
      {liste.length}
    </button>
  );
}
