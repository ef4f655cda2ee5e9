import { useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent } from "react";
import { menueAus, tasteAus, useTasten } from "../../teile/aktionen";
import { useSpeicher } from "../../grund/speicher";
import { fokussiere, useHeim } from "../../grund/tasten";
import { aufzaehlung } from "../../grund/text";
import { zeigeMenue } from "../../teile/Menue";
import { Fehlerleiste, Ladebalken, Leiste } from "../../teile/Zustand";
import type { Termin } from "../../typen";
import { geholteKalender } from "../../zustand/geholt";
import { postfaecher } from "../../zustand/postfach";
import { beiAenderung } from "../../zustand/takte";
import { OhnePostfach } from "../start/OhnePostfach";
import { KALENDERAKTIONEN, TERMINAKTIONEN } from "./aktionen";
import { bereich, blaettere, blick, folgeDemTag } from "./blick";
import { neuerTermin, ueblicheZeit } from "./editor";
import { ladeFarben, useFarben } from "./farben";
import { gemacht, geplant } from "./formular";
import { useJetzt } from "./jetzt";
import { Monatsraster } from "./Monatsraster";
import { nieGeholt, ohneAbgleich } from "./nieGeholt";
import { ausgeblendet } from "./sichtbar";
import { tagVon, verschoben } from "./tage";
import { naechster } from "./tastatur";
import type { Rastereigenschaften } from "./raster";
import { verschiebe, wohin } from "./taten";
import { schluessel } from "../ablage/aenderungen";
import { kalender, ladeNeu, ladeTage, termineZwischen } from "./termine";
import { Terminkarte } from "./Terminkarte";
import { Wochenraster } from "./Wochenraster";
import type { Vorschau } from "./ziehen";
import "./Kalender.css";

/** After turning the page with an arrow key: the focus goes on at the near edge, at the same height. */
function betrete(wurzel: HTMLElement | null, vonLinks: boolean, hoehe: number): void {
  const weg = (e: HTMLElement) => {
    const { left, top } = e.getBoundingClientRect();
    return 3 * (vonLinks ? left : -left) + Math.abs(top - hoehe);
  };
  const alle = [...(wurzel?.querySelectorAll<HTMLElement>("[data-termin]") ?? [])];
  fokussiere(alle.sort((a, b) => weg(a) - weg(b))[0]);
}

export function Kalender() {
  const b = useSpeicher(blick);
  const k = useSpeicher(kalender);
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const aus = useSpeicher(ausgeblendet);
  const imFormular = useSpeicher(geplant);
  const gefragt = useSpeicher(wohin);
  const geholt = useSpeicher(geholteKalender);
  const farbe = useFarben();
  const jetzt = useJetzt();
  const wurzel = useRef<HTMLDivElement>(null);
  const [karte, setKarte] = useState<{ termin: Termin; anker: DOMRect } | null>(null);
  const [fokus, setFokus] = useState("");
  const [zug, setZug] = useState<Vorschau | null>(null);
  const [von, bis] = bereich(b);

  useEffect(() => void ladeFarben().catch(() => undefined), []);
  useEffect(folgeDemTag, [tagVon(jetzt)]);
  useEffect(() => void ladeTage(von, bis), [von, bis, konten]);
  useEffect(() => {
    const neu = () => void ladeNeu(...bereich(blick.lies()));
    neu();
    return beiAenderung(neu);
  }, []);
  // The view stays in the page when another one is shown; what was only begun doesn't.
  useEffect(
    () => () => {
      setKarte(null);
      setZug(null);
    },
    [],
  );
  useTasten(KALENDERAKTIONEN, null);
  useHeim(".qd-kalender");
  useEffect(() => {
    // The arrow keys need no click before them.
    const pfeil = (e: globalThis.KeyboardEvent) => {
      const frei = e.target === document.body || e.target === wurzel.current;
      if (!frei || !e.key.startsWith("Arrow")) return;
      const termin = wurzel.current?.querySelector<HTMLElement>("[data-termin][tabindex='0']");
      if (termin) fokussiere(termin);
      else if (e.key === "ArrowLeft" || e.key === "ArrowRight")
        void blaettere(e.key === "ArrowRight" ? 1 : -1);
    };
    addEventListener("keydown", pfeil);
    return () => removeEventListener("keydown", pfeil);
  }, []);

  const termine = useMemo(() => termineZwischen(k, von, bis, aus), [k, von, bis, aus]);
  const tage = useMemo(() => Array.from({ length: bis - von + 1 }, (_, i) => von + i), [von, bis]);
  const blockVon = (name: string) =>
    wurzel.current!.querySelector<HTMLElement>(`[data-termin="${CSS.escape(name)}"]`) ?? undefined;
  // On another day it has another block.
  const block = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (block.current?.isConnected === false && document.activeElement === document.body)
      fokussiere(blockVon(fokus));
  }, [termine]);
  const [neuer, setNeuer] = useState<ReturnType<typeof gemacht.lies>>(null);
  useEffect(() => gemacht.horche(() => setNeuer(gemacht.lies())), []);
  useEffect(() => {
    const da = neuer && termine.find((t) => t.id === neuer.id || t.serienMaster === neuer.id);
    if (!da) return;
    setNeuer(null);
    blockVon(schluessel(da))?.focus({ preventScroll: true });
    // Only what was just made: afterwards the user goes where they want.
  }, [neuer]);
  const heute = tagVon(jetzt);
  const unbekannt = useMemo(() => {
    const seit = Object.entries(geholt).filter(([konto]) => !aus.includes(konto));
    const ab = seit.map(([, ms]) => tagVon(ms));
    return nieGeholt(tage, heute, ab);
  }, [tage, heute, geholt, aus]);
  // One appointment can be reached with Tab, the others from there with the arrow keys.
  const erreichbar = termine.some((t) => schluessel(t) === fokus)
    ? fokus
    : schluessel(termine.find((t) => t.endeMs > jetzt) ?? termine[0] ?? { konto: "", id: "" });
  const kalendername = (adresse: string) => konten?.find((a) => a.adresse === adresse)?.name || adresse;

  const taste = (e: KeyboardEvent) => {
    const element = e.target as HTMLElement;
    const t = termine.find((t) => schluessel(t) === element.dataset?.termin);
    if (!t) return;
    if (e.altKey && !e.ctrlKey && e.key.startsWith("Arrow")) {
      e.preventDefault();
      const bisher = zug?.termin && schluessel(zug.termin) === schluessel(t) ? zug : t;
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
      if (ziel) fokussiere(ziel);
      else if (e.key === "ArrowLeft" || e.key === "ArrowRight") {
        const vor = e.key === "ArrowRight";
        const { top } = element.getBoundingClientRect();
        void blaettere(vor ? 1 : -1).then(() => setTimeout(() => betrete(wurzel.current, vor, top)));
      }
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
    unbekannt,
    termine,
    geladen: k.geladen,
    jetzt,
    entwurf: zug ?? gefragt ?? (imFormular && { termin: null, ...imFormular }),
    block: (t) => ({
      termin: t,
      farbe: farbe(t.konto),
      kalender: (konten?.length ?? 0) > 1 ? kalendername(t.konto) : undefined,
      fokussierbar: schluessel(t) === erreichbar,
      offen: karte !== null && schluessel(karte.termin) === schluessel(t),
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
  const ungeholt = (konten ?? [])
    .map((a) => a.adresse)
    .filter((a) => !(a in geholt) && !aus.includes(a) && !termine.some((t) => t.konto === a));

  if (konten?.length === 0) return <OhnePostfach was="Termine" symbol="calendar-blank" />;
  return (
    <div
      ref={wurzel}
      className="qd-kalender"
      tabIndex={-1}
      onKeyDown={taste}
      onKeyUp={losgelassen}
      onFocus={(e) => {
        const ziel = e.target as HTMLElement;
        if (!ziel.dataset.termin) return;
        block.current = ziel;
        setFokus(ziel.dataset.termin);
      }}
    >
      <Ladebalken an={!k.geladen && !k.fehler && Boolean(konten?.length)} />
      <Fehlerleiste text={k.fehler} onErneut={() => ladeNeu(von, bis)} />
      {k.geladen && ungeholt.length > 0 && (
        <Leiste>
          {ungeholt.length === 1 ? "Der Kalender" : "Die Kalender"} von{" "}
          {aufzaehlung(ungeholt.map(kalendername))} {ungeholt.length === 1 ? "ist" : "sind"} noch nicht
          abgeglichen.
        </Leiste>
      )}
      {k.geladen && !ungeholt.length && unbekannt.length > 0 && (
        <Leiste>{ohneAbgleich(unbekannt, tage)}</Leiste>
      )}
      {b.art === "monat" ? (
        <Monatsraster {...raster} monat={b.tag} />
      ) : (
        <Wochenraster key={b.art === "tag" ? "tag" : "woche"} {...raster} />
      )}
      {karte && (
        <Terminkarte
          key={schluessel(karte.termin)}
          {...karte}
          farbe={farbe(karte.termin.konto)}
          kalender={kalendername(karte.termin.konto)}
          onSchliessen={() => setKarte(null)}
        />
      )}
    </div>
  );
}
