import { useVirtualizer, type VirtualItem } from "@tanstack/react-virtual";
import {
  useCallback,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
} from "react";
import { zweiteHaelfte } from "../grund/druck";
import { Vorheriges } from "../grund/gesehen";
import { istMenuetaste } from "../grund/tasten";
import { klassen } from "../grund/text";
import "./Liste.css";

interface ListenEigenschaften<T> {
  name: string;
  eintraege: readonly T[];
  /** Stable id: selection and scroll position hold on to it. */
  kennung: (eintrag: T) => string;
  zeilenhoehe: number;
  gewaehlt: string | null;
  /** Was just made: it comes into view, wherever it stands. */
  neuester?: string | null;
  /** Click and arrow keys. `weiter`: the shift key is held, so the choice grows by this neighbour or shrinks back. */
  onWahl: (eintrag: T, weiter: boolean) => void;
  /** Where several can be chosen, all of them; `gewaehlt` is the last. */
  alleGewaehlten?: ReadonlySet<string>;
  /** Click instead of `onWahl`, where choosing ends the matter. */
  onKlick?: (eintrag: T) => void;
  /** Will probably be chosen next: stands below the chosen one, or has the pointer over it. */
  onAbsehbar?: (eintrag: T) => void;
  /** Click on what carries `data-haken` in a row. */
  onHaken?: (eintrag: T) => void;
  /** The pointer is gone: what was kept in its place for it may move. */
  onVerlassen?: () => void;
  /** Double click and Enter. */
  onOeffnen?: (eintrag: T) => void;
  onMenue?: (ereignis: MouseEvent | KeyboardEvent, eintrag: T) => void;
  /** Further keys on the chosen entry. */
  onTaste?: (ereignis: KeyboardEvent, eintrag: T) => void;
  onZiehen?: (ereignis: React.DragEvent, eintrag: T) => void;
  /** Rows between the entries, which the keys pass over. */
  istUeberschrift?: (eintrag: T) => boolean;
  /** Their height, when it is another than that of the entries. */
  ueberschrifthoehe?: number;
  zeile: (eintrag: T, gewaehlt: boolean) => ReactNode;
  fuss?: ReactNode;
  /** The view, and what of it is shown: who comes back to the same finds the list where it was. */
  ort?: readonly [ansicht: string, was: string];
  ref?: Ref<HTMLDivElement>;
}

const istHaken = (e: MouseEvent) => (e.target as Element).closest("[data-haken]") !== null;

interface Gezeichnet {
  key: VirtualItem["key"];
  start: number;
  zeile: ReactNode;
}

interface Lage {
  was: string;
  gewaehlt: string | null;
  anker: readonly Anker[];
}
/** A row, and how far above the first visible line it begins. */
interface Anker {
  kennung: string;
  abstand: number;
}
const ANKER = 4;
const verlassen = new Map<string, Lage>();

/** A list of any length with rows of one height; only the visible ones exist in the page. */
export function Liste<T>(p: ListenEigenschaften<T>) {
  const liste = useId();
  const rollkasten = useRef<HTMLDivElement>(null);
  useImperativeHandle(p.ref, () => rollkasten.current!);
  const { eintraege, kennung, gewaehlt } = p;
  const kennungVon = useRef(kennung);
  kennungVon.current = kennung;
  // With a new function each time the virtualizer would measure all rows again.
  const schluessel = useCallback((i: number) => kennungVon.current(eintraege[i]!), [eintraege]);
  const hoehe = (e: T) => (p.istUeberschrift?.(e) && p.ueberschrifthoehe) || p.zeilenhoehe;
  const virtuell = useVirtualizer({
    count: eintraege.length,
    getScrollElement: () => rollkasten.current,
    estimateSize: (i) => hoehe(eintraege[i]!),
    overscan: 8,
    getItemKey: schluessel,
  });
  // A menu can be about another row than the chosen one.
  const [gemeint, setGemeint] = useState<string | null>(null);
  useEffect(() => {
    if (gemeint === null) return;
    const ende = () => setGemeint(null);
    const wann = ["click", "contextmenu", "keydown"];
    for (const w of wann) addEventListener(w, ende, true);
    return () => wann.forEach((w) => removeEventListener(w, ende, true));
  }, [gemeint]);
  const stelle = gewaehlt === null ? -1 : eintraege.findIndex((e) => kennung(e) === gewaehlt);

  // Mail comes in the moment in which somebody presses, and moves what lies below it. They mean what they have seen.
  const [vorher] = useState(() => new Vorheriges<readonly T[]>());
  const bisher = useRef(eintraege);
  useLayoutEffect(() => {
    const alte = bisher.current;
    bisher.current = eintraege;
    // Whoever types in an entry changes it with each key, but moves it only once.
    if (eintraege.some((e, i) => !alte[i] || kennung(e) !== kennung(alte[i]))) vorher.geht(alte);
  }, [eintraege]);
  const gedrueckt = useRef<T>(undefined);
  /** What a press on a row means, whatever is done with it. */
  const gemeinter = (ev: MouseEvent, hier: T): T => {
    // Both halves of a double click mean the same.
    if (gedrueckt.current && (ev.type === "dblclick" || zweiteHaelfte())) return gedrueckt.current;
    const { scrollTop } = rollkasten.current!;
    let y = ev.clientY - rollkasten.current!.getBoundingClientRect().top + scrollTop;
    const dort = vorher.fuer(ev.nativeEvent)?.find((e) => (y -= hoehe(e)) < 0);
    return (gedrueckt.current = eintraege.find((e) => dort && kennung(e) === kennung(dort)) ?? hier);
  };

  // When rows arrive above the visible ones, what the user reads stays where it is.
  const selbst = useRef<string | null>(null);
  const anker = useRef<readonly Anker[]>([]);
  /** Where to scroll to, so that the row stands where it stood; null when it has gone. */
  const sollFuer = (a: Anker | undefined) => {
    const ort = a && virtuell.measurementsCache[eintraege.findIndex((e) => kennung(e) === a.kennung)];
    return ort ? ort.start + a.abstand : null;
  };
  useEffect(() => {
    const kasten = rollkasten.current;
    const [erste, ...weitere] = anker.current.map(sollFuer);
    if (!kasten?.scrollTop || typeof erste !== "number") return;
    // One that has gone elsewhere takes nobody along.
    const weit = (soll: number) => Math.abs(soll - kasten.scrollTop);
    const soll = weitere.reduce<number>((a, b) => (b !== null && weit(b) < weit(a) ? b : a), erste);
    if (weit(soll) > 1) kasten.scrollTop = soll;
    // Only new entries may move the view.
  }, [eintraege]);
  const zuletztGewaehlt = useRef(gewaehlt);
  zuletztGewaehlt.current = gewaehlt;
  useLayoutEffect(() => {
    if (!p.ort) return;
    const [ansicht, was] = p.ort;
    const alt = verlassen.get(ansicht);
    const soll = alt?.was === was ? sollFuer(alt.anker[0]) : null;
    if (alt && soll !== null) {
      anker.current = alt.anker;
      rollkasten.current!.scrollTop = soll;
      // It may have been scrolled out of view on purpose.
      selbst.current = alt.gewaehlt;
    }
    return () =>
      void verlassen.set(ansicht, { was, gewaehlt: zuletztGewaehlt.current, anker: anker.current });
  }, []);
  const merkeAnker = () => {
    if (!rollkasten.current) return; // it was scrolled in the moment in which its view was left
    const oben = rollkasten.current.scrollTop;
    const erste = virtuell.getVirtualItemForOffset(oben)?.index ?? 0;
    anker.current = eintraege.slice(erste, erste + ANKER).map((e, i) => ({
      kennung: kennung(e),
      abstand: oben - (virtuell.measurementsCache[erste + i]?.start ?? 0),
    }));
  };
  const zeige = (i: number) => {
    virtuell.scrollToIndex(i, { align: "auto" });
    // The scroll event comes later than new entries may.
    merkeAnker();
  };

  // When the chosen entry has gone, the arrow keys go on from its place.
  const platz = useRef(0);
  if (stelle >= 0) platz.current = stelle;
  const hier = stelle >= 0 ? stelle : platz.current - 1;

  // A choice made elsewhere comes into view. After a click nothing may move under the pointer.
  useEffect(() => {
    if (stelle < 0) return;
    if (selbst.current !== gewaehlt) zeige(stelle);
    selbst.current = gewaehlt;
    // Only a new choice may move the view, once its entry is there.
  }, [gewaehlt, stelle >= 0]);

  const { neuester = null } = p;
  const neueStelle = neuester === null ? -1 : eintraege.findIndex((e) => kennung(e) === neuester);
  const zuletztNeu = useRef<string>(null);
  useEffect(() => {
    if (neueStelle < 0 || zuletztNeu.current === neuester) return;
    zuletztNeu.current = neuester;
    zeige(neueStelle);
  }, [neueStelle, neuester]);

  // A bar that comes below the list takes room from it, but not the chosen entry.
  const stelleJetzt = useRef(stelle);
  stelleJetzt.current = stelle;
  useEffect(() => {
    const kasten = rollkasten.current!;
    let vorher = kasten.clientHeight;
    const messe = new ResizeObserver(() => {
      const ort = virtuell.measurementsCache[stelleJetzt.current];
      const unten = vorher + kasten.scrollTop;
      vorher = kasten.clientHeight;
      if (ort && ort.start < unten && ort.end > vorher + kasten.scrollTop) zeige(stelleJetzt.current);
    });
    messe.observe(kasten);
    return () => messe.disconnect();
  }, []);

  const uhr = useRef<ReturnType<typeof setTimeout>>(undefined);
  const melde = (e: T | undefined, nach: number) => {
    clearTimeout(uhr.current);
    if (e && p.onAbsehbar) uhr.current = setTimeout(() => p.onAbsehbar!(e), nach);
  };
  useEffect(() => {
    // What was chosen comes first.
    if (stelle >= 0)
      melde(
        eintraege.slice(stelle + 1).find((e) => !p.istUeberschrift?.(e)),
        300,
      );
    return () => clearTimeout(uhr.current);
  }, [gewaehlt]);

  // "3 of 17" counts entries only.
  const nummern = useMemo(() => {
    if (!p.istUeberschrift) return null;
    let nummer = 0;
    return eintraege.map((e) => (p.istUeberschrift!(e) ? nummer : ++nummer));
  }, [eintraege]);
  const istUeberschrift = (i: number) => Boolean(eintraege[i] && p.istUeberschrift?.(eintraege[i]));
  const waehle = (i: number, weiter: boolean) => {
    const rand = Math.max(0, Math.min(eintraege.length - 1, i));
    const schritt = rand < stelle ? -1 : 1;
    let ziel = rand;
    while (istUeberschrift(ziel)) ziel += schritt;
    // Above the first entry stands its heading.
    if (!eintraege[ziel]) for (ziel = rand; istUeberschrift(ziel);) ziel -= schritt;
    const e = eintraege[ziel];
    if (!e) return;
    zeige(schritt < 0 && istUeberschrift(ziel - 1) ? ziel - 1 : ziel);
    selbst.current = kennung(e);
    p.onWahl(e, weiter);
  };

  /** As the arrow key with Shift does it, as often as it takes. */
  const geheBis = (e: T) => {
    const ziel = eintraege.indexOf(e);
    for (let i = stelle; i !== ziel;) p.onWahl(eintraege[(i += Math.sign(ziel - i))]!, true);
  };

  const taste = (e: KeyboardEvent) => {
    if (e.target !== e.currentTarget) return;
    const seite = Math.max(1, Math.floor((rollkasten.current?.clientHeight ?? 0) / p.zeilenhoehe) - 1);
    const wege: Record<string, number> = {
      ArrowDown: hier + 1,
      ArrowUp: platz.current - 1,
      PageDown: hier + seite,
      PageUp: platz.current - seite,
      Home: 0,
      End: eintraege.length - 1,
    };
    const ziel = e.ctrlKey || e.metaKey || e.altKey ? undefined : wege[e.key];
    if (ziel !== undefined) {
      e.preventDefault();
      waehle(ziel, e.shiftKey && (e.key === "ArrowDown" || e.key === "ArrowUp"));
      return;
    }
    // The browser would mark the text beside the list.
    if ((e.ctrlKey || e.metaKey) && !e.shiftKey && e.key.toLowerCase() === "a") return e.preventDefault();
    const eintrag = eintraege[stelle];
    if (!eintrag) return;
    if (e.key === "Enter" && p.onOeffnen) {
      e.preventDefault();
      p.onOeffnen(eintrag);
    } else if (istMenuetaste(e) && p.onMenue) {
      p.onMenue(e, eintrag);
    } else {
      p.onTaste?.(e, eintrag);
    }
  };

  const zeichne = (v: VirtualItem): ReactNode => {
    const e = eintraege[v.index]!;
    const an = v.index === stelle;
    const ort = { height: hoehe(e), transform: `translateY(${v.start}px)` };
    if (p.istUeberschrift?.(e))
      return (
        <div key={v.key} role="presentation" className="qd-zeile qd-ueberschrift" style={ort}>
          {p.zeile(e, false)}
        </div>
      );
    return (
      <div
        key={v.key}
        id={`${liste}-${v.index}`}
        role="option"
        aria-selected={an || Boolean(p.alleGewaehlten?.has(kennung(e)))}
        aria-setsize={nummern ? nummern.at(-1) : eintraege.length}
        aria-posinset={nummern ? nummern[v.index] : v.index + 1}
        className={klassen("qd-zeile", an && "qd-an", gemeint === kennung(e) && "qd-gemeint")}
        style={ort}
        draggable={Boolean(p.onZiehen)}
        onPointerEnter={() => an || melde(e, 40)}
        onDragStart={(ev) => p.onZiehen?.(ev, gemeinter(ev, e))}
        onClick={(ev) => {
          const dieser = gemeinter(ev, e);
          if (p.onHaken && istHaken(ev)) return zweiteHaelfte() ? undefined : p.onHaken(dieser);
          selbst.current = kennung(dieser);
          if (p.onKlick) p.onKlick(dieser);
          else if (ev.shiftKey && p.alleGewaehlten && stelle >= 0) geheBis(dieser);
          else p.onWahl(dieser, false);
        }}
        onDoubleClick={(ev) => istHaken(ev) || p.onOeffnen?.(gemeinter(ev, e))}
        onContextMenu={
          p.onMenue &&
          ((ev) => {
            const dieser = gemeinter(ev, e);
            setGemeint(kennung(dieser));
            p.onMenue?.(ev, dieser);
          })
        }
      >
        {p.zeile(e, an)}
      </div>
    );
  };
  // Scrolling draws this list anew for each frame, with nothing but the rows that come into view to do.
  const gezeichnet = useRef<{
    p: object;
    gemeint: string | null;
    zeilen: Map<VirtualItem["key"], Gezeichnet>;
  }>(undefined);
  const fertige =
    gezeichnet.current?.p === p && gezeichnet.current.gemeint === gemeint
      ? gezeichnet.current.zeilen
      : undefined;
  const sichtbare = virtuell.getVirtualItems().map((v) => {
    const alt = fertige?.get(v.key);
    return alt?.start === v.start ? alt : { key: v.key, start: v.start, zeile: zeichne(v) };
  });
  gezeichnet.current = { p, gemeint, zeilen: new Map(sichtbare.map((z) => [z.key, z])) };

  return (
    <div
      ref={rollkasten}
      className="qd-liste"
      role="listbox"
      aria-label={p.name}
      aria-multiselectable={Boolean(p.alleGewaehlten)}
      aria-activedescendant={stelle >= 0 ? `${liste}-${stelle}` : undefined}
      tabIndex={0}
      onKeyDown={taste}
      onScroll={() => {
        vorher.vergiss();
        merkeAnker();
      }}
      onPointerLeave={p.onVerlassen}
    >
      <div className="qd-liste-inhalt" style={{ height: virtuell.getTotalSize() }} role="presentation">
        {sichtbare.map((z) => z.zeile)}
      </div>
      {p.fuss}
    </div>
  );
}
