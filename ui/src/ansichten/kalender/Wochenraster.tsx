import { useEffect, useLayoutEffect, useMemo, useRef, useState, type CSSProperties } from "react";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { klassen } from "../../grund/text";
import { uhrzeit } from "../../grund/zeit";
import { bahnen, nebeneinander } from "./anordnung";
import { gehe } from "./blick";
import type { Rastereigenschaften } from "./raster";
import {
  istBalken,
  istVorbei,
  kalenderwoche,
  minutentext,
  minuteVon,
  TAGESMINUTEN,
  tageVon,
  tagtext,
  tagVon,
} from "./tage";
import { schluessel } from "../ablage/aenderungen";
import { Terminblock } from "./Terminblock";
import { anteil, useZiehen, type Stelle, type Vorschau } from "./ziehen";
import "./Wochenraster.css";

const STUNDEN = Array.from({ length: 24 }, (_, i) => i);
const ERSTE_STUNDE = 7;
/** Shorter appointments take as much room as this, so that they can be read. */
const KUERZESTE = 24;
const BAHNEN = 4;

/** So high the row for whole days was last: the next start draws it that way at once. */
const HOEHE = "kalender.bahnen";

const oben = (minute: number) => `${(minute / TAGESMINUTEN) * 100}%`;
const hoehe = (von: number, bis: number) => `${((bis - von) / TAGESMINUTEN) * 100}%`;

const schwebetitel = (v: Vorschau) => v.titel || v.termin?.titel || "Neuer Termin";

/** Days side by side, with their hours. */
export function Wochenraster({
  tage,
  unbekannt,
  termine,
  geladen,
  jetzt,
  block,
  entwurf,
  onNeu,
  onVerschoben,
}: Rastereigenschaften) {
  const rollt = useRef<HTMLDivElement>(null);
  const stunden = useRef<HTMLDivElement>(null);
  const ganztags = useRef<HTMLDivElement>(null);
  const [alle, setAlle] = useState(false);
  const heute = tagVon(jetzt);
  const [erster, letzter] = [tage[0]!, tage.at(-1)!];

  const finde = (x: number, y: number): Stelle | null => {
    const feld = stunden.current!.getBoundingClientRect();
    const spalte = Math.floor(((x - feld.left) / feld.width) * tage.length);
    const tag = tage[Math.max(0, Math.min(tage.length - 1, spalte))]!;
    if (y < ganztags.current!.getBoundingClientRect().bottom) return { tag, minute: "ganz" };
    const minute = ((y - feld.top) / feld.height) * TAGESMINUTEN;
    return { tag, minute: Math.max(0, Math.min(TAGESMINUTEN, minute)) };
  };
  const { vorschau, beginne, zieht, leereZeit } = useZiehen({ finde, rollt, onNeu, onVerschoben });
  const schwebend = vorschau ?? entwurf;

  const balken = useMemo(
    () =>
      bahnen(
        termine.filter(istBalken).map((t) => {
          const [von, bis] = tageVon(t);
          return { wert: t, von, bis };
        }),
        erster,
        letzter,
      ),
    [termine, erster, letzter],
  );
  const hoch = Math.max(0, ...balken.map((b) => b.bahn + 1));
  const gezeigt = alle || hoch <= BAHNEN ? hoch : BAHNEN - 1;
  // The working day comes first. Once somebody has scrolled, more or fewer whole days above leave the
  // hours where they are.
  const bahnzahl = geladen ? gezeigt + (hoch > BAHNEN ? 1 : 0) : liesSeite(HOEHE, 0);
  // What a start shows: the present days, or at a weekend the Monday that comes.
  const amAnfang = letzter >= heute && erster <= heute + 2;
  useEffect(() => {
    if (geladen && amAnfang && !alle) merkeSeite(HOEHE, bahnzahl);
  }, [geladen, amAnfang, alle, bahnzahl]);
  const benutzt = useRef(false);
  const davor = useRef(0);
  useLayoutEffect(() => {
    const kasten = rollt.current!;
    if (benutzt.current) kasten.scrollTop += kasten.offsetTop - davor.current;
    else kasten.scrollTop = (stunden.current!.offsetHeight / 24) * ERSTE_STUNDE - 8;
    davor.current = kasten.offsetTop;
  }, [bahnzahl]);
  const benutze = () => void (benutzt.current = true);

  const spalten = useMemo(
    () =>
      tage.map((tag) =>
        nebeneinander(
          termine
            .filter((t) => !istBalken(t))
            .flatMap((t) => {
              const a = anteil(t, tag);
              return a
                ? [
                    {
                      wert: t,
                      von: Math.min(a.von, TAGESMINUTEN - KUERZESTE),
                      bis: Math.max(a.bis, a.von + KUERZESTE),
                    },
                  ]
                : [];
            }),
        ),
      ),
    [termine, tage],
  );

  /** The present time takes the place of an hour that it would cover. */
  const frei = (h: number) => !tage.includes(heute) || Math.abs(h * 60 - minuteVon(jetzt)) > 14;
  const verborgen = (i: number) => balken.filter((b) => b.bahn >= gezeigt && b.von <= i && b.bis >= i).length;

  return (
    <div
      className="qd-woche"
      style={{ "--tage": tage.length } as CSSProperties}
      role="group"
      aria-label="Termine der gezeigten Tage"
    >
      <div className="qd-woche-kopf">
        <small>KW {kalenderwoche(erster)}</small>
        {tage.map((tag) => (
          <button
            key={tag}
            type="button"
            className={klassen("qd-woche-tag", tag === heute && "qd-heute")}
            aria-label={tagtext(tag, { weekday: "long", day: "numeric", month: "long" })}
            aria-current={tag === heute ? "date" : undefined}
            title="Nur diesen Tag zeigen"
            onClick={() => void gehe({ art: "tag", tag })}
          >
            <span>{tagtext(tag, { weekday: tage.length > 1 ? "short" : "long" }).replace(".", "")}</span>
            <b>{tagtext(tag, { day: "numeric" }).replace(".", "")}</b>
          </button>
        ))}
      </div>
      <div
        ref={ganztags}
        className="qd-woche-ganz"
        style={{ "--bahnen": bahnzahl } as CSSProperties}
        {...leereZeit}
      >
        {balken
          .filter((b) => b.bahn < gezeigt)
          .map((b) => (
            <Terminblock
              key={schluessel(b.wert)}
              {...block(b.wert)}
              art="balken"
              onZiehe={beginne}
              vorbei={istVorbei(b.wert, jetzt)}
              zieht={zieht(b.wert)}
              griffe={
                b.wert.ganztaegig
                  ? [...(b.davor ? [] : (["anfang"] as const)), ...(b.danach ? [] : (["ende"] as const))]
                  : []
              }
              stil={{ gridColumn: `${b.von + 1} / ${b.bis + 2}`, gridRow: b.bahn + 1 }}
            />
          ))}
        {gezeigt < hoch &&
          tage.map(
            (tag, i) =>
              verborgen(i) > 0 && (
                <button
                  key={tag}
                  type="button"
                  className="qd-weitere"
                  style={{ gridColumn: i + 1, gridRow: gezeigt + 1 }}
                  onPointerDown={(e) => e.stopPropagation()}
                  onClick={() => setAlle(true)}
                >
                  +{verborgen(i)}
                </button>
              ),
          )}
        {alle && hoch > BAHNEN && (
          <button
            type="button"
            className="qd-weitere"
            style={{ gridColumn: 1, gridRow: hoch + 1 }}
            onPointerDown={(e) => e.stopPropagation()}
            onClick={() => setAlle(false)}
          >
            Weniger
          </button>
        )}
        {schwebend?.ganztaegig &&
          bahnen(
            [{ wert: null, von: tageVon(schwebend)[0], bis: tageVon(schwebend)[1] }],
            erster,
            letzter,
          ).map((b) => (
            <div
              key="vorschau"
              className="qd-termin qd-termin-balken qd-schwebt"
              style={{ gridColumn: `${b.von + 1} / ${b.bis + 2}`, gridRow: 1 }}
            >
              <strong>{schwebetitel(schwebend)}</strong>
            </div>
          ))}
      </div>
      <div
        ref={rollt}
        className="qd-woche-rollt"
        onWheel={benutze}
        onPointerDownCapture={benutze}
        onFocusCapture={benutze}
      >
        <div className="qd-woche-uhr" aria-hidden="true">
          {STUNDEN.slice(1)
            .filter(frei)
            .map((h) => (
              <span key={h} style={{ top: oben(h * 60) }}>
                {h}:00
              </span>
            ))}
          {tage.includes(heute) && (
            <span className="qd-woche-jetzt" style={{ top: oben(minuteVon(jetzt)) }}>
              {uhrzeit(jetzt)}
            </span>
          )}
        </div>
        <div ref={stunden} className="qd-woche-stunden" {...leereZeit}>
          {STUNDEN.map((h) => (
            <i key={h} className="qd-woche-linie" style={{ top: oben(h * 60) }} />
          ))}
          {tage.map((tag, i) => {
            const schwebt = schwebend && !schwebend.ganztaegig && anteil(schwebend, tag);
            return (
              <div
                key={tag}
                className={klassen(
                  "qd-woche-spalte",
                  tag === heute && "qd-heute",
                  unbekannt.includes(tag) && "qd-unbekannt",
                )}
              >
                {/* Behind the appointments: a title with a line through it looks called off. */}
                {tag === heute && <hr className="qd-woche-strich" style={{ top: oben(minuteVon(jetzt)) }} />}
                {spalten[i]!.map((p) => (
                  <Terminblock
                    key={schluessel(p.wert)}
                    {...block(p.wert)}
                    art="block"
                    onZiehe={beginne}
                    kurz={p.bis - p.von < 45}
                    seitGestern={tageVon(p.wert)[0] < tag}
                    vorbei={istVorbei(p.wert, jetzt)}
                    zieht={zieht(p.wert)}
                    griffe={[
                      ...(tageVon(p.wert)[0] === tag ? (["anfang"] as const) : []),
                      ...(tageVon(p.wert)[1] === tag ? (["ende"] as const) : []),
                    ]}
                    stil={{
                      top: oben(p.von),
                      height: hoehe(p.von, p.bis),
                      left: `${p.links * 100}%`,
                      width: `${p.breite * 100}%`,
                    }}
                  />
                ))}
                {schwebt && (
                  <div
                    className={klassen(
                      "qd-termin qd-termin-block qd-schwebt",
                      schwebt.bis - schwebt.von < 45 && "qd-kurz",
                    )}
                    style={{
                      top: oben(schwebt.von),
                      height: hoehe(schwebt.von, Math.max(schwebt.bis, schwebt.von + 15)),
                    }}
                  >
                    <span className="qd-termin-text">
                      <strong>{schwebetitel(schwebend)}</strong>
                      <span>
                        {minutentext(minuteVon(schwebend.beginnMs))}–
                        {minutentext(minuteVon(schwebend.endeMs))}
                      </span>
                    </span>
                  </div>
                )}
              </div>
            );
          })}
        </div>
      </div>
    </div>
  );
}
