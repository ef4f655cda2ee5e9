// Dragging in the calendar: a new appointment over empty time, an appointment to another place, one of its
// ends. What would become of it shows meanwhile; Esc leaves everything as it was.

import {
  useEffect,
  useRef,
  useState,
  type MouseEvent as Mausereignis,
  type PointerEvent as Zeigerereignis,
  type RefObject,
} from "react";
import { schluckeKlick } from "../../grund/zeiger";
import { TAG_MS } from "../../grund/zeit";
import type { Termin } from "../../typen";
import type { Zeiten } from "./eingabe";
import { minuteVon, spanne, tageVon, TAGESMINUTEN, tagVon, verschoben, zeitpunkt, type Tag } from "./tage";
import { schluessel } from "../ablage/aenderungen";

/** A place in the calendar. */
export interface Stelle {
  tag: Tag;
  /** "ganz": in the row of whole days. "egal": where only days can be told apart. */
  minute: number | "ganz" | "egal";
}

export interface Vorschau extends Zeiten {
  /** Null while a new one is drawn. */
  termin: Termin | null;
  /** As the form has it. */
  titel?: string;
}

type Griff = "anfang" | "ende" | "ganz";

const RASTER = 15;
const SCHWELLE = 4;
const raste = (minute: number) => Math.round(minute / RASTER) * RASTER;

export function ganzeTage(von: Tag, bis: Tag): Zeiten {
  return {
    ganztaegig: true,
    beginnMs: Math.min(von, bis) * TAG_MS,
    endeMs: (Math.max(von, bis) + 1) * TAG_MS,
  };
}

/** How long an appointment was before it went among the whole days, or out of them. */
const frueher = new Map<string, number>();

/** The length that it had among the hours or the whole days, wherever it is now. */
function laenge(t: Termin, sonst: number): number {
  return frueher.get(schluessel(t)) ?? sonst;
}

export function gezogen(t: Termin, griff: Griff, von: Stelle, nach: Stelle): Zeiten {
  const tage = nach.tag - von.tag;
  if (griff !== "ganz") {
    if (t.ganztaegig || typeof nach.minute !== "number") {
      const [erster, letzter] = tageVon(t);
      if (!t.ganztaegig) return t;
      return griff === "anfang"
        ? ganzeTage(Math.min(nach.tag, letzter), letzter)
        : ganzeTage(erster, Math.max(nach.tag, erster));
    }
    const ms = zeitpunkt(nach.tag, raste(nach.minute));
    const kuerzeste = RASTER * 60_000;
    return griff === "anfang"
      ? { ...t, beginnMs: Math.min(ms, t.endeMs - kuerzeste) }
      : { ...t, endeMs: Math.max(ms, t.beginnMs + kuerzeste) };
  }
  if (t.ganztaegig && typeof nach.minute === "number") {
    const beginnMs = zeitpunkt(nach.tag, Math.min(raste(nach.minute), TAGESMINUTEN - 60));
    return { ganztaegig: false, beginnMs, endeMs: beginnMs + laenge(t, 3_600_000) };
  }
  if (!t.ganztaegig && nach.minute === "ganz" && von.minute !== "ganz")
    return ganzeTage(nach.tag, nach.tag + laenge(t, TAG_MS) / TAG_MS - 1);
  if (typeof nach.minute !== "number" || typeof von.minute !== "number") return verschoben(t, tage, 0);
  const beginn = minuteVon(t.beginnMs);
  const minuten = nach.minute - von.minute;
  return verschoben(t, tage, Math.abs(minuten) < RASTER / 2 ? 0 : raste(beginn + minuten) - beginn);
}

export function gezeichnet(von: Stelle, nach: Stelle): Zeiten {
  if (typeof von.minute !== "number" || typeof nach.minute !== "number") return ganzeTage(von.tag, nach.tag);
  const enden = [
    [von.tag, raste(von.minute)],
    [nach.tag, raste(nach.minute)],
  ] as [[Tag, number], [Tag, number]];
  enden.sort(([a, m], [b, n]) => a - b || m - n);
  const { beginnMs, endeMs } = spanne(...enden[0], ...enden[1]);
  return { ganztaegig: false, beginnMs, endeMs: Math.max(endeMs, beginnMs + RASTER * 60_000) };
}

const gleich = (a: Zeiten | null, b: Zeiten) =>
  a?.beginnMs === b.beginnMs && a.endeMs === b.endeMs && a.ganztaegig === b.ganztaegig;

const RAND = 28;
const HIN = 12;
const RUHE_MS = 300;

/**
 * How far to scroll for a pointer that began at `y`: it has to move towards the upper or lower edge and stay there. Who
 * drags sideways along an edge, or past it, keeps the hours. Above the upper one are the whole days, to drop things on.
 */
export function amRand(x: number, y: number) {
  let [hoechste, tiefste] = [y, y];
  let [hier, seit] = [x, 0];
  return ({ top, bottom }: Pick<DOMRect, "top" | "bottom">, x: number, y: number, jetzt: number): number => {
    hoechste = Math.min(hoechste, y);
    tiefste = Math.max(tiefste, y);
    let weit = 0;
    if (y > bottom - RAND && y - hoechste > HIN) weit = y - bottom + RAND;
    if (y < top + RAND && y > top && tiefste - y > HIN) weit = y - top - RAND;
    if (!weit || Math.abs(x - hier) > HIN) [hier, seit] = [x, jetzt];
    return jetzt - seit < RUHE_MS ? 0 : Math.max(-14, Math.min(14, weit / 2));
  };
}

export function useZiehen({
  finde,
  rollt,
  onNeu,
  onVerschoben,
}: {
  finde: (x: number, y: number) => Stelle | null;
  rollt?: RefObject<HTMLElement | null>;
  /** `gezogen` is false for a mere click. */
  onNeu: (zeiten: Zeiten) => void;
  onVerschoben: (t: Termin, zeiten: Zeiten) => void;
}) {
  const [vorschau, setVorschau] = useState<Vorschau | null>(null);
  const ende = useRef<(() => void) | null>(null);
  useEffect(() => () => ende.current?.(), []);

  const beginne = (e: Zeigerereignis, termin: Termin | null, griff: Griff) => {
    if (e.button !== 0 || ende.current) return;
    const von = finde(e.clientX, e.clientY);
    if (!von) return;
    const griffel = e.currentTarget as HTMLElement;
    let [x, y] = [e.clientX, e.clientY];
    let zieht = false;
    let jetzt: Vorschau | null = null;
    const kalender = griffel.closest(".qd-kalender");
    const zeige = () => {
      // On the bar beside the calendar nobody points at one of its days.
      if (x >= 0 && kalender && x < kalender.getBoundingClientRect().left) return setVorschau((jetzt = null));
      const nach = finde(x, y);
      if (!nach) return;
      const zeiten = termin ? gezogen(termin, griff, von, nach) : gezeichnet(von, nach);
      if (gleich(jetzt, zeiten)) return;
      jetzt = { termin, beginnMs: zeiten.beginnMs, endeMs: zeiten.endeMs, ganztaegig: zeiten.ganztaegig };
      setVorschau(jetzt);
    };
    const rand = amRand(x, y);
    const rollen = setInterval(() => {
      const kasten = rollt?.current;
      if (!zieht || !kasten || typeof von.minute !== "number") return;
      const weit = rand(kasten.getBoundingClientRect(), x, y, performance.now());
      if (!weit) return;
      kasten.scrollTop += weit;
      zeige();
    }, 16);
    const bewege = (m: PointerEvent) => {
      [x, y] = [m.clientX, m.clientY];
      if (!zieht && Math.hypot(x - e.clientX, y - e.clientY) <= SCHWELLE) return;
      // From now on the pointer may leave the window.
      if (!zieht) griffel.setPointerCapture(e.pointerId);
      zieht = true;
      zeige();
    };
    const hoereAuf = () => {
      clearInterval(rollen);
      removeEventListener("pointermove", bewege);
      removeEventListener("pointerup", lasse);
      removeEventListener("pointercancel", hoereAuf);
      removeEventListener("keydown", taste, true);
      ende.current = null;
      setVorschau(null);
    };
    const lasse = () => {
      const fertig = jetzt;
      // Who lets go of it where it was has clicked on it.
      if (zieht && !(termin && gleich(jetzt, termin))) schluckeKlick();
      hoereAuf();
      if (!fertig) return;
      const { termin: gezogener, ...zeiten } = fertig;
      if (gezogener && gezogener.ganztaegig !== zeiten.ganztaegig)
        frueher.set(schluessel(gezogener), gezogener.endeMs - gezogener.beginnMs);
      if (gezogener) onVerschoben(gezogener, zeiten);
      else onNeu(zeiten);
    };
    const taste = (k: KeyboardEvent) => {
      if (k.key !== "Escape") return;
      k.stopPropagation();
      if (zieht) addEventListener("pointerup", schluckeKlick, { once: true });
      hoereAuf();
    };
    addEventListener("pointermove", bewege);
    addEventListener("pointerup", lasse);
    addEventListener("pointercancel", hoereAuf);
    addEventListener("keydown", taste, true);
    ende.current = hoereAuf;
  };
  return {
    vorschau,
    beginne,
    /** Whether it is being dragged. */
    zieht: (t: Termin) => Boolean(vorschau?.termin && schluessel(vorschau.termin) === schluessel(t)),
    /** For where the days lie: dragging over empty time and clicking on it make a new appointment. */
    leereZeit: {
      onPointerDown: (e: Zeigerereignis) => beginne(e, null, "ganz"),
      onClick: (e: Mausereignis) => {
        const stelle = !(e.target as Element).closest("button") && finde(e.clientX, e.clientY);
        if (stelle) onNeu(angeklickt(stelle));
      },
    },
  };
}

/** The half hour or the day that a click on empty time means. */
function angeklickt({ tag, minute }: Stelle): Zeiten {
  if (typeof minute !== "number") return ganzeTage(tag, tag);
  const beginnMs = zeitpunkt(tag, Math.min(Math.floor(minute / 30) * 30, TAGESMINUTEN - 30));
  return { ganztaegig: false, beginnMs, endeMs: beginnMs + 1_800_000 };
}

/** The part of an appointment that lies on one day, in minutes; null when none does. */
export function anteil(t: Zeiten, tag: Tag): { von: number; bis: number } | null {
  const [erster, letzter] = tageVon(t);
  if (tag < erster || tag > letzter) return null;
  const von = tag === erster ? minuteVon(t.beginnMs) : 0;
  const bis = tagVon(t.endeMs) > tag ? TAGESMINUTEN : minuteVon(t.endeMs);
  // In the hour that comes twice the clock goes back within an appointment.
  return { von, bis: bis > von ? bis : von + Math.min(TAGESMINUTEN - von, (t.endeMs - t.beginnMs) / 60_000) };
}
