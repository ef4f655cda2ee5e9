import { useEffect, useMemo, useRef } from "react";
import { fokussiereErstes } from "../../grund/fokus";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { Knopf } from "../../teile/Knopf";
import type { Erinnerung } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { zeige } from "../../zustand/weg";
import { useJetzt } from "../kalender/jetzt";
import { erinnerungen, quittiere, starteErinnerungen, zeigeErinnerungen } from "./erinnerungen";
import { geordnet, wann } from "./wann";
import "./Erinnerungen.css";

async function zeigeTag(ms: number): Promise<void> {
  zeigeErinnerungen(false);
  zeige("kalender");
  const { geheZu, tagVon } = await import("../kalender/index");
  await geheZu(tagVon(ms));
}

/** The panel in the upper right corner of every main view. */
export function Erinnerungen() {
  const { liste, offen, fehler } = useSpeicher(erinnerungen);
  const mehrere = useSpeicher(postfaecher, (p) => (p.konten?.length ?? 0) > 1);
  const jetzt = useJetzt();
  // They keep their places while somebody reads them.
  const seit = useMemo(() => Date.now(), [offen]);
  const tafel = useRef<HTMLElement>(null);
  useEffect(starteErinnerungen, []);
  const knoepfe = (stelle: "first" | "last") => [
    ...(tafel.current?.querySelectorAll<HTMLElement>(`li > div > button:${stelle}-child`) ?? []),
  ];
  useEffect(() => {
    if (!offen) return;
    fokussiereErstes(knoepfe("first"));
    const daneben = (e: PointerEvent) => {
      const ziel = e.target as Element;
      if (!tafel.current?.contains(ziel) && !ziel.closest(".qd-glocke")) zeigeErinnerungen(false);
    };
    // A press in a message's text is the frame's own: here it only has the focus then.
    const imRahmen = () => document.activeElement?.localName === "iframe" && zeigeErinnerungen(false);
    addEventListener("pointerdown", daneben, true);
    addEventListener("blur", imRahmen);
    return () => {
      removeEventListener("pointerdown", daneben, true);
      removeEventListener("blur", imRahmen);
    };
  }, [offen]);

  /** The same button of the next one has the focus that this one took along. */
  const lege = async (e: Erinnerung, minuten: number | null) => {
    const art = minuten === null ? "last" : "first";
    const hier = Math.max(0, knoepfe(art).indexOf(document.activeElement as HTMLElement));
    await quittiere(e, minuten);
    const da = knoepfe(art);
    fokussiereErstes([...da.slice(hier), ...da.reverse()]);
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
        {geordnet(liste, seit).map((e) => (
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
                Schließen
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
    </section>
  );
}

/** Stands in the top bar while there are reminders, and opens the panel. */
export function Erinnerungsglocke() {
  const { liste, offen } = useSpeicher(erinnerungen);
  const jetzt = useJetzt();
  const e = geordnet(liste, jetzt)[0];
  return (
    <div role="status" className="qd-glockenplatz">
      {e && (
        <button
          type="button"
          className={klassen("qd-glocke", !e.ganztaegig && e.beginnMs <= jetzt && "qd-laeuft")}
          aria-expanded={offen}
          title="Erinnerungen"
          onClick={() => zeigeErinnerungen(!offen)}
        >
          <Ikone name="bell-ringing" gefuellt />
          <strong>{e.titel || "(ohne Titel)"}</strong>
          <span>{wann(e, jetzt).split(" · ")[0]}</span>
          {liste.length > 1 && <small>+{liste.length - 1}</small>}
        </button>
      )}
    </div>
  );
}
