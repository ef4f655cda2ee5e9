import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from "react";
import { menueAus, tasteAus, useTasten } from "../../grund/aktionen";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { Fehlerleiste, Ladebalken, Leiste } from "../../teile/Zustand";
import type { Termin } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { beiAenderung } from "../../zustand/takte";
import { KALENDERAKTIONEN, TERMINAKTIONEN } from "./aktionen";
import { ARTEN, bereich, blaettere, blick, gehe, ueberschrift } from "./blick";
import { ausgeblendet, editor, neuerTermin, ueblicheZeit } from "./editor";
import { ladeFarben, useFarben } from "./farben";
import { useJetzt } from "./jetzt";
import { Monatsraster } from "./Monatsraster";
import { heute, kalenderwoche, tagVon, verschoben, type Tag } from "./tage";
import { naechster } from "./tastatur";
import { verschiebe, type Zeiten } from "./taten";
import { kalender, ladeNeu, ladeTage, termineZwischen } from "./termine";
import type { Blockeigenschaften } from "./Terminblock";
import { Terminkarte } from "./Terminkarte";
import { Wochenraster } from "./Wochenraster";
import type { Vorschau } from "./ziehen";
import "./Kalender.css";

export interface Rastereigenschaften {
  tage: readonly Tag[];
  termine: readonly Termin[];
  jetzt: number;
  block: (t: Termin) => Omit<Blockeigenschaften, "onZiehe">;
  /** What the form or the keyboard is about to do. */
  entwurf: Vorschau | null;
  onNeu: (zeiten: Zeiten) => void;
  onVerschoben: (t: Termin, zeiten: Zeiten) => void;
}

/** The store holds this much. */
const TAGE_ZURUECK = 31;
const TAGE_VORAUS = 366;

const nameVon = (t: Termin) => `${t.konto} ${t.id}`;

export function Kalender() {
  const b = useSpeicher(blick);
  const k = useSpeicher(kalender);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const aus = useSpeicher(ausgeblendet);
  const offenesFormular = useSpeicher(editor);
  const farbe = useFarben();
  const jetzt = useJetzt();
  const wurzel = useRef<HTMLDivElement>(null);
  const [karte, setKarte] = useState<{ termin: Termin; anker: DOMRect } | null>(null);
  const [fokus, setFokus] = useState("");
  const [zug, setZug] = useState<Vorschau | null>(null);
  const [von, bis] = bereich(b);

  useEffect(() => void ladeFarben().catch(() => undefined), []);
  useEffect(() => void ladeTage(von, bis), [von, bis, konten]);
  useEffect(() => {
    const neu = () => void ladeNeu(...bereich(blick.lies()));
    neu();
    return beiAenderung(neu);
  }, []);
  useTasten(KALENDERAKTIONEN, null);

  const termine = useMemo(() => termineZwischen(k, von, bis, aus), [k, von, bis, aus]);
  const tage = useMemo(() => Array.from({ length: bis - von + 1 }, (_, i) => von + i), [von, bis]);
  // One appointment can be reached with Tab, the others from there with the arrow keys.
  const erreichbar = termine.some((t) => nameVon(t) === fokus)
    ? fokus
    : nameVon(termine.find((t) => t.endeMs > jetzt) ?? termine[0] ?? ({} as Termin));
  const kalendername = (adresse: string) => konten?.find((a) => a.adresse === adresse)?.name || adresse;

  const taste = (e: KeyboardEvent) => {
    const element = e.target as HTMLElement;
    const t = termine.find((t) => nameVon(t) === element.dataset?.termin);
    if (!t) return;
    if (e.altKey && !e.ctrlKey && e.key.startsWith("Arrow")) {
      e.preventDefault();
      const bisher = zug ?? t;
      const tag = { ArrowLeft: -1, ArrowRight: 1 }[e.key] ?? 0;
      const minuten = ({ ArrowUp: -15, ArrowDown: 15 }[e.key] ?? 0) * (t.ganztaegig ? 0 : 1);
      const neu = verschoben({ ...t, ...bisher }, tag, minuten);
      const { beginnMs, endeMs, ganztaegig } = e.shiftKey
        ? { ...bisher, endeMs: Math.max(neu.endeMs, bisher.beginnMs + 900_000) }
        : neu;
      setZug({ termin: t, beginnMs, endeMs, ganztaegig });
    } else if (!e.altKey && !e.ctrlKey && e.key.startsWith("Arrow")) {
      e.preventDefault();
      const ziel = naechster(e.key, element, wurzel.current!.querySelectorAll<HTMLElement>("[data-termin]"));
      if (ziel) ziel.focus();
      else if (e.key === "ArrowLeft") void blaettere(-1);
      else if (e.key === "ArrowRight") void blaettere(1);
    } else if (e.key === "Escape" && zug) setZug(null);
    else if (tasteAus(e, TERMINAKTIONEN, t)) e.stopPropagation();
  };
  /** Letting go of Alt puts the appointment down. */
  const losgelassen = (e: KeyboardEvent) => {
    if (e.key !== "Alt" || !zug?.termin) return;
    e.preventDefault();
    setZug(null);
    void verschiebe(zug.termin, zug);
  };

  const raster: Rastereigenschaften = {
    tage,
    termine,
    jetzt,
    entwurf:
      zug ?? (offenesFormular && !offenesFormular.alt ? { termin: null, ...offenesFormular.eingabe } : null),
    block: (t) => ({
      termin: t,
      farbe: farbe(t.konto),
      kalender: (konten?.length ?? 0) > 1 ? kalendername(t.konto) : undefined,
      fokussierbar: nameVon(t) === erreichbar,
      onOeffne: (termin, anker) => setKarte({ termin, anker: anker.getBoundingClientRect() }),
      onMenue: (termin, e) => zeigeMenue(e, menueAus(TERMINAKTIONEN, termin)),
    }),
    onNeu: (zeiten) =>
      neuerTermin(
        b.art === "monat" && zeiten.endeMs - zeiten.beginnMs <= 86_400_000
          ? ueblicheZeit(Math.floor(zeiten.beginnMs / 86_400_000))
          : zeiten,
      ),
    onVerschoben: (t, zeiten) => void verschiebe(t, zeiten),
  };
  const leer = termine.length === 0 && (bis < heute() - TAGE_ZURUECK || von > heute() + TAGE_VORAUS);

  return (
    <div
      ref={wurzel}
      className="qd-kalender"
      onKeyDown={taste}
      onKeyUp={losgelassen}
      onFocus={(e) => {
        const name = (e.target as HTMLElement).dataset.termin;
        if (name) setFokus(name);
      }}
    >
      <header className="qd-kalender-kopf">
        <Knopf title="Heute (H)" disabled={b.tag === tagVon(jetzt)} onClick={() => gehe({ tag: heute() })}>
          Heute
        </Knopf>
        <span className="qd-kalender-blaettern">
          <Symbolknopf symbol="caret-left" titel="Zurück (Bild auf)" onClick={() => void blaettere(-1)} />
          <Symbolknopf symbol="caret-right" titel="Weiter (Bild ab)" onClick={() => void blaettere(1)} />
        </span>
        <h1 aria-live="polite">
          {ueberschrift(b)}
          {b.art !== "monat" && <small>KW {kalenderwoche(b.tag)}</small>}
        </h1>
        <div className="qd-kalender-arten" role="group" aria-label="Ansicht">
          {ARTEN.map(([art, text]) => (
            <button
              key={art}
              type="button"
              className={klassen(art === b.art && "qd-an")}
              aria-pressed={art === b.art}
              title={`${text} (${text[0]})`}
              onClick={() => void gehe({ art })}
            >
              {text}
            </button>
          ))}
        </div>
        <Knopf
          art="haupt"
          symbol="plus"
          title="Neuer Termin (N)"
          disabled={!konten?.length}
          onClick={() => neuerTermin(ueblicheZeit(b.tag))}
        >
          Neuer Termin
        </Knopf>
      </header>
      <Ladebalken an={!k.bloecke.size && !k.fehler && Boolean(konten?.length)} />
      <Fehlerleiste text={k.fehler} onErneut={() => ladeNeu(von, bis)} />
      {leer && <Leiste>Für diese Zeit ist nichts abgeglichen.</Leiste>}
      {b.art === "monat" ? (
        <Monatsraster {...raster} monat={b.tag} />
      ) : (
        <Wochenraster key={b.art === "tag" ? "tag" : "woche"} {...raster} />
      )}
      {karte && (
        <Terminkarte
          {...karte}
          farbe={farbe(karte.termin.konto)}
          kalender={kalendername(karte.termin.konto)}
          onSchliessen={() => setKarte(null)}
        />
      )}
    </div>
  );
}
