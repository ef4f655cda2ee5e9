import { useLayoutEffect, useMemo, useRef, useState, type PointerEvent } from "react";
import { useSpeicher } from "../../grund/speicher";
import { Symbolknopf } from "../../teile/Knopf";
import { Fehlerleiste, Gerippe } from "../../teile/Zustand";
import type { Assistentenstand, Chatnachricht } from "../../typenAssistent";
import { Beschaedigt } from "./Beschaedigt";
import { FREIGABEZEIT } from "./freigabe";
import { BEREIT, chat, lade, ladeAeltere } from "./gespraech";
import { ENTSTEHT, Nachricht } from "./Nachricht";
import { stehtFuerSich } from "./protokoll";
import { istEntscheidung, sagtNeues } from "./Vomprogramm";
import { Anfang } from "./Anfang";
import "./Verlauf.css";

/** So many messages are there at first, and come more at a time on the way up. */
const STUECK = 30;
/** So near to the end is at the end. A change of the layout moves the text that far, too. */
const NAH = 8;

/** As the program words it once the job has begun. */
const DENKT = "Vemra denkt über deine Nachricht nach …";

/** Not only with the wheel. A text that has become shorter ends up at its end by itself. */
const hatGerollt = (schritt: number, rest: number) => schritt > NAH || (schritt < -NAH && rest > NAH);

const letzteKarte = (kasten: HTMLElement) => [...kasten.querySelectorAll(".qd-fragt")].at(-1);

/**
 * Where to scroll so that a card which asks is not below the edge: its buttons count, unless it is too tall. Then
 * nobody is taken past its beginning, which says what happens and to whom, until he has gone to the end of it himself.
 */
function ortDerKarte(
  kasten: HTMLElement,
  gelesen: Element | undefined,
): [mindestens: number, hoechstens: number] {
  const karte = letzteKarte(kasten);
  if (!karte) return [0, Infinity];
  const { top, height } = karte.getBoundingClientRect();
  const oben = top - kasten.getBoundingClientRect().top + kasten.scrollTop - 12;
  const unten = oben + height + 24 - kasten.clientHeight;
  return [Math.min(oben, unten), unten > oben && karte !== gelesen ? oben : Infinity];
}

/** The answer that is being written, below its question, whatever was asked meanwhile. */
function mitEntstehender(
  nachrichten: readonly Chatnachricht[],
  entsteht: Assistentenstand["entstehend"] | undefined,
): readonly Chatnachricht[] {
  if (!entsteht?.text) return nachrichten;
  const danach = nachrichten.findIndex((n) => n.rolle === "nutzer" && n.id > entsteht.frage);
  const ort = danach < 0 ? nachrichten.length : danach;
  return nachrichten.toSpliced(ort, 0, {
    id: ENTSTEHT,
    rolle: "assistent",
    text: entsteht.text,
    zeit: 0,
    vomModell: true,
  });
}

/**
 * Answers are known by the question they belong to, all others by their number. So an answer stays the same element
 * when it is finished: whoever is pressing a card in it, or marks a sentence, goes on.
 */
function schluessel(nachrichten: readonly Chatnachricht[]): ReadonlyMap<Chatnachricht, string> {
  let frage = 0;
  let antworten = 0;
  return new Map(
    nachrichten.map((n) => {
      if (n.rolle === "nutzer") [frage, antworten] = [n.id, 0];
      return [n, n.rolle === "assistent" ? `${frage}/${antworten++}` : `${n.id}`];
    }),
  );
}

type Gruppe = Chatnachricht | { schritte: Chatnachricht[]; art: "schritte" | "getanes" };

const GRUPPEN: Partial<Record<Chatnachricht["rolle"], "schritte" | "getanes">> = {
  fortschritt: "schritte",
  aktion: "getanes",
};

/** The steps on the way to an answer stand together, and so do the changes that they have made. */
function gruppiere(nachrichten: readonly Chatnachricht[]): Gruppe[] {
  const gruppen: Gruppe[] = [];
  let offene: Partial<Record<"schritte" | "getanes", Chatnachricht[]>> = {};
  for (const n of nachrichten) {
    const art = GRUPPEN[n.rolle];
    if (!art || stehtFuerSich(n.text)) {
      offene = {};
      gruppen.push(n);
    } else if (offene[art]) offene[art].push(n);
    else gruppen.push({ art, schritte: (offene[art] = [n]) });
  }
  return gruppen;
}

function Schritte({
  schritte,
  art,
  laufen,
}: {
  schritte: Chatnachricht[];
  art: "schritte" | "getanes";
  laufen: boolean;
}) {
  const zeilen = schritte.map((n) => <Nachricht key={n.id} nachricht={n} letzte={false} />);
  if (laufen || schritte.length < (art === "schritte" ? 3 : 6)) return zeilen;
  return (
    <details className="qd-schritte">
      <summary>
        {schritte.length} {art === "schritte" ? "Arbeitsschritte" : "Änderungen ausgeführt"}
      </summary>
      {zeilen}
    </details>
  );
}

/** What somebody points at to press it. */
const ZIELE = "a, button, summary, [data-frage]";

/**
 * The conversation. It follows what comes while its end is in view, but never further than to the question that is
 * being answered: who reads an answer from its beginning is not carried away from there. Nothing moves away from under
 * the mouse.
 */
export function Verlauf() {
  const { stand, nachrichten: alle, vollstaendig, unterwegs, fehler } = useSpeicher(chat);
  const entsteht = stand?.entstehend;
  const nachrichten = useMemo(() => mitEntstehender(alle.filter(sagtNeues), entsteht), [alle, entsteht]);
  const [anzahl, setAnzahl] = useState(STUECK);
  const [weg, setWeg] = useState(false);
  const kasten = useRef<HTMLDivElement>(null);
  const inhalt = useRef<HTMLDivElement>(null);
  const frage = useRef<HTMLDivElement>(null);
  const folgt = useRef(true);
  const zuletzt = useRef(0);
  /** The distance from the end that older messages above must not change. */
  const halte = useRef<number | null>(null);
  /** Since a question was asked here, until the reader goes to the end. */
  const begrenzt = useRef(false);
  /** The card whose end the reader has gone to. */
  const gelesen = useRef<Element>(undefined);
  const holt = useRef(false);
  /** What the mouse points at, and how far that is below the upper edge. */
  const gezeigt = useRef<{ beitrag: Element; ort: number } | null>(null);

  const ortVon = (e: Element) => e.getBoundingClientRect().top - kasten.current!.getBoundingClientRect().top;
  const zeige = (beitrag: Element | null | undefined) => {
    gezeigt.current = beitrag ? { beitrag, ort: ortVon(beitrag) } : null;
    if (!beitrag) inhalt.current!.style.minHeight = "";
  };

  const sichtbar = useMemo(() => nachrichten.slice(-anzahl), [nachrichten, anzahl]);
  const gruppen = useMemo(() => gruppiere(sichtbar), [sichtbar]);
  const namen = useMemo(() => schluessel(nachrichten), [nachrichten]);
  const letzteFrage = sichtbar.findLast((n) => n.rolle === "nutzer")?.id;

  const richte = () => {
    const k = kasten.current!;
    // The reader has just moved; the event that tells it is still to come.
    const rest = k.scrollHeight - k.clientHeight - k.scrollTop;
    const schritt = k.scrollTop - zuletzt.current;
    if (Math.abs(schritt) > NAH && rest > NAH) folgt.current = false;
    if (hatGerollt(schritt, rest)) zeige(null);
    const g = gezeigt.current;
    if (g?.beitrag.isConnected) {
      const oben = k.scrollTop + ortVon(g.beitrag) - g.ort;
      // It would slide down when something goes away below it, or when there is more room.
      const fehlt = oben + k.clientHeight - k.scrollHeight;
      if (fehlt > 0) inhalt.current!.style.minHeight = `${inhalt.current!.offsetHeight + fehlt}px`;
      k.scrollTop = oben;
      halte.current = null;
    } else if (halte.current !== null) {
      k.scrollTop = k.scrollHeight - halte.current;
      halte.current = null;
    } else if (folgt.current) {
      const ende = k.scrollHeight - k.clientHeight;
      const grenze = begrenzt.current && frage.current ? frage.current.offsetTop - 12 : Infinity;
      const [mindestens, hoechstens] = ortDerKarte(k, gelesen.current);
      k.scrollTop = Math.min(ende, hoechstens, Math.max(grenze, mindestens));
    }
    zuletzt.current = k.scrollTop;
    setWeg(k.scrollHeight - k.clientHeight - k.scrollTop > 60);
  };

  useLayoutEffect(() => {
    if (unterwegs === null) return;
    folgt.current = true;
    begrenzt.current = !istEntscheidung(unterwegs);
    // Whoever says something wants to see what comes of it, wherever the mouse has been left and however tall the
    // card is that he answers.
    zeige(null);
    gelesen.current = letzteKarte(kasten.current!);
  }, [unterwegs]);
  useLayoutEffect(richte);
  useLayoutEffect(() => {
    const messe = new ResizeObserver(richte);
    messe.observe(inhalt.current!);
    messe.observe(kasten.current!);
    return () => messe.disconnect();
  }, []);

  const aeltere = () => {
    const k = kasten.current!;
    if (k.scrollTop > 400) return;
    if (nachrichten.length > anzahl) {
      halte.current = k.scrollHeight - k.scrollTop;
      setAnzahl((n) => n + STUECK);
    } else if (!vollstaendig && !holt.current) {
      holt.current = true;
      void ladeAeltere().finally(() => (holt.current = false));
    }
  };
  // What has come may not fill the place yet, and then no scrolling asks for more.
  useLayoutEffect(aeltere, [nachrichten.length, anzahl]);
  const gescrollt = () => {
    const k = kasten.current!;
    const rest = k.scrollHeight - k.clientHeight - k.scrollTop;
    // Only what the reader does decides; this event also comes after `richte`. A wheel begins with small steps.
    const schritt = k.scrollTop - zuletzt.current;
    if (hatGerollt(schritt, rest)) zeige(null);
    if (schritt && rest >= NAH) folgt.current = false;
    else if (schritt > 0) {
      folgt.current = true;
      begrenzt.current = false;
      gelesen.current = letzteKarte(k);
      // Nobody is up there any more.
      if (anzahl > 2 * STUECK) setAnzahl(STUECK);
    }
    zuletzt.current = k.scrollTop;
    setWeg(rest > 60);
    aeltere();
  };
  const zeigeAuf = ({ target, movementX, movementY }: PointerEvent) => {
    if (!movementX && !movementY) return; // something has moved below it
    zeige((target as Element).closest(ZIELE)?.closest("[data-frage], .qd-beitrag"));
  };
  const zumEnde = () => {
    setAnzahl(STUECK);
    folgt.current = true;
    begrenzt.current = false;
    gelesen.current = letzteKarte(kasten.current!);
    richte();
  };

  const letzteAntwort = nachrichten.findLast((n) => n.rolle === "assistent" || n.rolle === "nutzer");
  const arbeitet = Boolean(stand?.wartend) || unterwegs !== null;
  // Beside a card that asks, a sentence such as "Nicht abschicken" would look like its button.
  const fragt = stand?.aktionen.some((a) => a.status === "freigabe" && a.zeit + FREIGABEZEIT > Date.now());
  // How another question has failed stands there already, and tells nothing about this one.
  const gemeldet = nachrichten.slice(-5).some((n) => stand && n.text.endsWith(`: ${stand.status}`));
  // The steps on the way to the answer that is being written stay open until it is there.
  const juengste = gruppen.findLast((g) => !("id" in g) || g.id !== ENTSTEHT);
  const schreibt = nachrichten.at(-1)?.id === ENTSTEHT && (unterwegs === null || istEntscheidung(unterwegs));
  return (
    <div className="qd-verlauf-rahmen">
      <Fehlerleiste text={fehler} onErneut={lade} />
      <Beschaedigt />
      <div
        ref={kasten}
        className="qd-verlauf"
        tabIndex={0}
        role="log"
        aria-label="Gespräch"
        onScroll={gescrollt}
        onPointerMove={zeigeAuf}
        onPointerLeave={() => zeige(null)}
        onKeyDown={() => zeige(null)}
        onWheel={(e) => {
          zeige(null);
          if (e.deltaY < 0 && e.currentTarget.scrollTop > 0) folgt.current = false;
        }}
      >
        <div ref={inhalt}>
          {!stand && !fehler && <Gerippe zeilen={5} />}
          {stand && !nachrichten.length && unterwegs === null && <Anfang />}
          {gruppen.map((g) =>
            "schritte" in g ? (
              <Schritte
                key={g.schritte[0]!.id}
                schritte={g.schritte}
                art={g.art}
                laufen={arbeitet && g === juengste}
              />
            ) : (
              <div key={namen.get(g)} ref={g.id === letzteFrage && unterwegs === null ? frage : undefined}>
                <Nachricht nachricht={g} letzte={g === letzteAntwort && !arbeitet && !fragt} />
              </div>
            ),
          )}
          {unterwegs !== null && !istEntscheidung(unterwegs) && (
            <div ref={frage} className="qd-beitrag qd-beitrag-nutzer qd-unterwegs">
              <div className="qd-frage">{unterwegs}</div>
            </div>
          )}
          {!schreibt && arbeitet && (
            <p className="qd-denkt" role="status">
              <span />
              {stand?.wartend && stand.status !== BEREIT && !gemeldet ? stand.status : DENKT}
            </p>
          )}
        </div>
      </div>
      {weg && <Symbolknopf symbol="arrow-down" titel="Zum Ende" className="qd-zum-ende" onClick={zumEnde} />}
    </div>
  );
}
