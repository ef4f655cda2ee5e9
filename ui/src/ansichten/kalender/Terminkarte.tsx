import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { befehle } from "../../befehle";
import { useFokusrueckgabe } from "../../grund/fokus";
import { useLaden } from "../../grund/laden";
import { klassen, mehrzahl } from "../../grund/text";
import { unter } from "../../grund/zeiger";
import { tasteAus } from "../../teile/aktionen";
import { daneben } from "../../teile/Ueberlage";
import { Fokuskreis } from "../../teile/Fokuskreis";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Verweistext } from "../../teile/Verweistext";
import type { Termin } from "../../typen";
import { schluessel } from "../ablage/aenderungen";
import { TERMINAKTIONEN } from "./aktionen";
import { bearbeite } from "./editor";
import { tageVon, zeitraum } from "./tage";
import { loesche } from "./taten";
import { istNeu } from "./eingabe";
import { findetStatt } from "./termine";
import { lage, titelVon } from "./Terminblock";
import { ausRegel, beschreibe } from "./wiederholung";
import "./Terminkarte.css";

const VIELE = 8;
/** Characters that stand there in a moment. */
const STUECK = 50_000;

/** What an appointment is about, beside its place in the calendar. */
export function Terminkarte({
  termin: t,
  anker,
  farbe,
  kalender,
  onSchliessen,
}: {
  termin: Termin;
  anker: DOMRect;
  farbe: string;
  kalender: string;
  onSchliessen: () => void;
}) {
  const karte = useRef<HTMLDialogElement>(null);
  const [alle, setAlle] = useState(false);
  const [gezeigt, setGezeigt] = useState(STUECK);
  const hole = (id: string) => befehle.termin_holen({ id, konto: t.konto });
  const bekannt = t.nachricht !== null || istNeu(t.id);
  const voll = useLaden(`${t.konto} ${t.id}`, async () => (bekannt ? t : await hole(t.id)));
  const serie = useLaden(`${t.konto} ${t.id}`, async () =>
    t.serienMaster && !istNeu(t.id) ? await hole(t.serienMaster) : t,
  );

  useFokusrueckgabe(karte);
  useEffect(() => {
    karte.current!.showModal();
    karte.current!.querySelector<HTMLElement>("[data-fokus]")?.focus();
  }, []);

  // Beside the appointment, on the side that has room, also when the text arrives and makes it taller.
  useLayoutEffect(() => {
    const k = karte.current!;
    const setze = () => {
      const { offsetWidth: b, offsetHeight: h } = k;
      const rechts = anker.right + 8 + b < innerWidth;
      const links = rechts ? anker.right + 8 : anker.left - 8 - b;
      k.style.left = `${Math.max(8, Math.min(links > 8 ? links : anker.left, innerWidth - b - 8))}px`;
      k.style.top = `${Math.max(8, Math.min(anker.top, innerHeight - h - 8))}px`;
    };
    const messe = new ResizeObserver(setze);
    messe.observe(k);
    return () => messe.disconnect();
  }, [anker]);

  const regel = serie.wert?.wiederholung ? ausRegel(serie.wert.wiederholung) : null;
  const text = voll.wert?.nachricht?.trim();
  // A question that comes up gets the keyboard, so the card goes first.
  const aktionen = TERMINAKTIONEN.map((a) =>
    a === "trenner" ? a : { ...a, tu: () => (onSchliessen(), a.tu(t)) },
  );
  const gaeste = alle ? t.teilnehmer : t.teilnehmer.slice(0, VIELE);
  return (
    <dialog
      ref={karte}
      className="qd-terminkarte"
      aria-label={titelVon(t)}
      style={{ "--farbe": farbe } as React.CSSProperties}
      onCancel={(e) => {
        e.preventDefault();
        onSchliessen();
      }}
      onPointerDown={(e) => {
        if (!daneben(e)) return;
        e.preventDefault(); // the rest of the press would take the keys from what has the focus then
        karte.current!.close();
        onSchliessen();
        // Whoever reads one after the other needs no click in between. Nothing else is done beside the card.
        const anderer = e.button === 0 && unter(e)?.closest<HTMLElement>("[data-termin]");
        if (anderer && anderer.dataset.termin !== schluessel(t)) anderer.click();
      }}
      onKeyDown={(e) => {
        e.stopPropagation();
        tasteAus(e, aktionen, t);
      }}
    >
      <Fokuskreis>
        <div className="qd-terminkarte-inhalt">
          <header>
            <h2>{titelVon(t)}</h2>
            <Symbolknopf symbol="x" titel="Schließen" onClick={onSchliessen} />
          </header>
          {lage(t) && (
            <p className={klassen("qd-terminkarte-lage", !findetStatt(t) && "qd-fehlertext")}>
              <Ikone name={findetStatt(t) ? "user-check" : "calendar-x"} />
              {lage(t)}
            </p>
          )}
          <dl>
            <dt>
              <Ikone name="clock" />
            </dt>
            <dd>
              {zeitraum(t)}
              {t.serie && (
                <small>{regel ? beschreibe(regel, tageVon(serie.wert!)[0]) : "Termin einer Serie"}</small>
              )}
            </dd>
            {t.ort && (
              <>
                <dt>
                  <Ikone name="map-pin" />
                </dt>
                <dd>
                  <Verweistext text={t.ort} />
                </dd>
              </>
            )}
            {t.teilnehmer.length > 0 && (
              <>
                <dt>
                  <Ikone name="users" />
                </dt>
                <dd>
                  {t.organisator && <small>Eingeladen von {t.organisator}</small>}
                  {gaeste.join(", ")}
                  {gaeste.length < t.teilnehmer.length && (
                    <button type="button" className="qd-verweis" onClick={() => setAlle(true)}>
                      und {mehrzahl(t.teilnehmer.length - VIELE, "weiterer", "weitere")}
                    </button>
                  )}
                </dd>
              </>
            )}
            <dt>
              <Ikone name="calendar-blank" />
            </dt>
            <dd>{kalender}</dd>
          </dl>
          {voll.fehler && <p className="qd-fehlertext">{voll.fehler}</p>}
          {voll.wert === null && (
            <p className="qd-fehlertext">Den Termin gibt es beim Anbieter nicht mehr.</p>
          )}
          {text && (
            <div className="qd-terminkarte-text">
              <Verweistext text={text.slice(0, gezeigt)} />
              {text.length > gezeigt && (
                <button type="button" className="qd-verweis" onClick={() => setGezeigt(gezeigt + STUECK)}>
                  weiterlesen
                </button>
              )}
            </div>
          )}
        </div>
        <footer>
          <Knopf
            klein
            art="leise"
            symbol="trash"
            onClick={() => {
              onSchliessen();
              void loesche(t);
            }}
          >
            {t.entfaellt ? "Aus dem Kalender nehmen" : "Löschen"}
          </Knopf>
          <Knopf
            klein
            data-fokus
            symbol="pencil-simple"
            onClick={() => {
              onSchliessen();
              void bearbeite(t);
            }}
          >
            Bearbeiten
          </Knopf>
        </footer>
      </Fokuskreis>
    </dialog>
  );
}
