import { useEffect, useMemo, useRef, useState, type CSSProperties } from "react";
import { klassen } from "../../grund/text";
import type { Termin } from "../../typen";
import { bahnen, type Bahn } from "./anordnung";
import { gehe } from "./blick";
import type { Rastereigenschaften } from "./raster";
import { istBalken, istVorbei, kalenderwoche, tageVon, tagtext, tagVon, type Tag } from "./tage";
import { schluessel } from "../ablage/aenderungen";
import { Terminblock } from "./Terminblock";
import { useZiehen, type Stelle } from "./ziehen";
import { WOCHENTAGE } from "./wiederholung";
import "./Monatsraster.css";

const KOPFZEILE = 26;
const ZEILE = 21;

export function Monatsraster({
  tage,
  unbekannt,
  monat,
  termine,
  jetzt,
  block,
  entwurf,
  onNeu,
  onVerschoben,
}: Rastereigenschaften & { monat: Tag }) {
  const feld = useRef<HTMLDivElement>(null);
  const wochen = tage.length / 7;
  const heute = tagVon(jetzt);

  const finde = (x: number, y: number): Stelle | null => {
    const r = feld.current!.getBoundingClientRect();
    const grenze = (n: number, hoechstens: number) => Math.max(0, Math.min(hoechstens, Math.floor(n)));
    const spalte = grenze(((x - r.left) / r.width) * 7, 6);
    const zeile = grenze(((y - r.top) / r.height) * wochen, wochen - 1);
    return { tag: tage[zeile * 7 + spalte]!, minute: "egal" };
  };
  const { vorschau, beginne, zieht, leereZeit } = useZiehen({ finde, onNeu, onVerschoben });
  const schwebend = vorschau ?? entwurf;
  const ziele = schwebend ? tageVon(schwebend) : null;

  const [hoehe, setHoehe] = useState(600);
  useEffect(() => {
    const messe = new ResizeObserver(() => setHoehe(feld.current!.clientHeight));
    messe.observe(feld.current!);
    return () => messe.disconnect();
  }, []);
  const platz = Math.max(1, Math.floor((hoehe / wochen - KOPFZEILE) / ZEILE));
  /** Lines of a day, when all of its entries fit and when one line must say how many are missing. */
  const ganz = platz;
  const mitRest = platz - 1;

  const proWoche = useMemo(() => {
    // Whole days first, then by time.
    const sortiert = [...termine].sort((a, b) => Number(istBalken(b)) - Number(istBalken(a)));
    const eintraege = sortiert.map((t) => {
      const [von, bis] = tageVon(t);
      // A night shift stands on the day on which it begins.
      return { wert: t, von, bis: istBalken(t) ? bis : von };
    });
    return Array.from({ length: wochen }, (_, w) => bahnen(eintraege, tage[w * 7]!, tage[w * 7 + 6]!));
  }, [termine, tage, wochen]);

  return (
    <div className="qd-monatsraster" role="group" aria-label="Termine des Monats">
      <div className="qd-monatsraster-kopf" aria-hidden="true">
        {WOCHENTAGE.map(([kurz]) => (
          <span key={kurz}>{kurz}</span>
        ))}
      </div>
      <div ref={feld} className="qd-monatsraster-feld" {...leereZeit}>
        {proWoche.map((woche, w) => {
          const tageHier = tage.slice(w * 7, w * 7 + 7);
          const hier = (i: number) => woche.filter((b) => b.von <= i && b.bis >= i);
          const voll = tageHier.map((_, i) => hier(i).some((b) => b.bahn >= ganz));
          const passt = (b: Bahn<Termin>) =>
            b.bahn < mitRest || (b.bahn < ganz && !voll.some((v, i) => v && b.von <= i && b.bis >= i));
          return (
            <div key={tageHier[0]} className="qd-monatsraster-woche">
              <small title={`Kalenderwoche ${kalenderwoche(tageHier[0]!)}`}>
                {kalenderwoche(tageHier[0]!)}
              </small>
              {tageHier.map((tag, i) => (
                <div
                  key={tag}
                  className={klassen(
                    "qd-monatsraster-tag",
                    tag === heute && "qd-heute",
                    unbekannt.includes(tag) && "qd-unbekannt",
                    i > 4 && "qd-wochenende",
                    tagtext(tag, { month: "numeric" }) !== tagtext(monat, { month: "numeric" }) && "qd-fremd",
                    ziele && tag >= ziele[0] && tag <= ziele[1] && "qd-ziel",
                  )}
                  style={{ "--tag": i } as CSSProperties}
                >
                  <button
                    type="button"
                    aria-label={tagtext(tag, { weekday: "long", day: "numeric", month: "long" })}
                    aria-current={tag === heute ? "date" : undefined}
                    tabIndex={-1}
                    onPointerDown={(e) => e.stopPropagation()}
                    onClick={() => void gehe({ art: "tag", tag })}
                  >
                    {tagtext(tag, { day: "numeric" }).replace(".", "")}
                  </button>
                </div>
              ))}
              {woche.filter(passt).map((b) => (
                <Terminblock
                  key={schluessel(b.wert)}
                  {...block(b.wert)}
                  art={istBalken(b.wert) ? "balken" : "zeile"}
                  onZiehe={beginne}
                  vorbei={istVorbei(b.wert, jetzt)}
                  zieht={zieht(b.wert)}
                  griffe={[]}
                  stil={{ gridColumn: `${b.von + 1} / ${b.bis + 2}`, gridRow: b.bahn + 2 }}
                />
              ))}
              {tageHier.map((tag, i) => {
                const weitere = hier(i).filter((b) => !passt(b));
                return (
                  weitere.length > 0 && (
                    <button
                      key={tag}
                      type="button"
                      className="qd-weitere"
                      style={{ gridColumn: i + 1, gridRow: mitRest + 2 }}
                      aria-label={`${weitere.length} weitere am ${tagtext(tag, { day: "numeric", month: "long" })}`}
                      title={weitere.map((b) => b.wert.titel).join("\n")}
                      onPointerDown={(e) => e.stopPropagation()}
                      onClick={() => void gehe({ art: "tag", tag })}
                    >
                      +{weitere.length}
                    </button>
                  )
                );
              })}
            </div>
          );
        })}
      </div>
    </div>
  );
}
