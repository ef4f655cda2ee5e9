import { useVirtualizer, type VirtualItem } from "@tanstack/react-virtual";
import { memo, useMemo, useRef, useState, type KeyboardEvent, type PointerEvent } from "react";
import { klassen, mehrzahl } from "../../grund/text";
import type { Tabellenzeile } from "../../typenDienste";
import { buchstaben, spaltenbreiten, tabelleAus, zellentext, type Bereich } from "./blatt";
import { Werkzeuge } from "./Werkzeuge";

interface Blattdaten {
  name: string;
  zeilen: Tabellenzeile[];
}

/**
 * Characters that are laid out; millions would take minutes. The programs that write such files put no more into a cell
 * than is shown above the sheet, and in the sheet there is room for a few words.
 */
const GANZE_ZELLE = 32_767;
const IM_BLATT = 1000;
const BLATTNAME = 100;

const ZEILE = 23;
const KOPF = 24;

/** A workbook: one sheet at a time, the others on tabs below it. */
export function Mappe({ blaetter }: { blaetter: readonly Blattdaten[] }) {
  const [welches, setWelches] = useState(0);
  return (
    <>
      <Blatt key={welches} blatt={blaetter[welches]!} />
      {blaetter.length > 1 && (
        <div className="qd-blattreiter" role="tablist" aria-label="Blätter">
          {blaetter.map((b, i) => (
            <button
              key={i}
              type="button"
              role="tab"
              aria-selected={i === welches}
              title={b.name.slice(0, BLATTNAME)}
              onClick={() => setWelches(i)}
            >
              {b.name.slice(0, BLATTNAME)}
            </button>
          ))}
        </div>
      )}
    </>
  );
}

function Blatt({ blatt: { name, zeilen } }: { blatt: Blattdaten }) {
  const rolle = useRef<HTMLDivElement>(null);
  const breiten = useMemo(() => spaltenbreiten(zeilen), [zeilen]);
  const randbreite = 18 + 8 * String(zeilen.length).length;
  const reihen = useVirtualizer({
    count: zeilen.length,
    getScrollElement: () => rolle.current,
    estimateSize: () => ZEILE,
    overscan: 12,
    scrollPaddingStart: KOPF,
  });
  const spalten = useVirtualizer({
    horizontal: true,
    count: breiten.length,
    getScrollElement: () => rolle.current,
    estimateSize: (i) => breiten[i]!,
    overscan: 3,
    scrollPaddingStart: randbreite,
  });
  const sichtbar = spalten.getVirtualItems();

  // From the cell where marking began to the one where it has come.
  const [wahl, setWahl] = useState<Bereich>({ z0: 0, s0: 0, z1: 0, s1: 0 });
  const zieht = useRef(false);
  const letzte = { z: zeilen.length - 1, s: breiten.length - 1 };

  /** The cell under the pointer; −1 for the letters above and the numbers beside them. */
  const stelle = (e: PointerEvent) => {
    const r = rolle.current!;
    const kasten = r.getBoundingClientRect();
    const x = e.clientX - kasten.left;
    const y = e.clientY - kasten.top;
    const s = spalten.getVirtualItemForOffset(Math.max(0, x + r.scrollLeft - randbreite))?.index ?? 0;
    const z = Math.floor((y + r.scrollTop - KOPF) / ZEILE);
    return {
      z: y < KOPF ? -1 : Math.max(0, Math.min(letzte.z, z)),
      s: x < randbreite ? -1 : Math.min(letzte.s, s),
    };
  };
  const beginne = (e: PointerEvent) => {
    const r = rolle.current!;
    const kasten = r.getBoundingClientRect();
    const aufLeiste = e.clientX - kasten.left >= r.clientWidth || e.clientY - kasten.top >= r.clientHeight;
    if (e.button !== 0 || !zeilen.length || aufLeiste) return;
    const { z, s } = stelle(e);
    if (e.shiftKey && z >= 0 && s >= 0) return setWahl((w) => ({ ...w, z1: z, s1: s }));
    zieht.current = z >= 0 && s >= 0;
    setWahl({
      z0: Math.max(0, z),
      s0: Math.max(0, s),
      z1: z < 0 ? letzte.z : z,
      s1: s < 0 ? letzte.s : s,
    });
  };
  const ziehe = (e: PointerEvent) => {
    if (!zieht.current || !(e.buttons & 1)) return;
    const { z, s } = stelle(e);
    setWahl((w) => (w.z1 === z && w.s1 === s ? w : { ...w, z1: Math.max(0, z), s1: Math.max(0, s) }));
  };

  const taste = (e: KeyboardEvent) => {
    const befehl = e.ctrlKey || e.metaKey;
    const buchstabe = e.key.toLowerCase();
    if (befehl && buchstabe === "a") {
      e.preventDefault();
      setWahl({ z0: 0, s0: 0, z1: letzte.z, s1: letzte.s });
    } else if (befehl && buchstabe === "c") {
      e.preventDefault();
      void navigator.clipboard.writeText(tabelleAus(zeilen, wahl));
    }
    const seite = Math.max(1, Math.floor(rolle.current!.clientHeight / ZEILE) - 2);
    const wege: Record<string, [number, number]> = {
      ArrowDown: [befehl ? Infinity : 1, 0],
      ArrowUp: [befehl ? -Infinity : -1, 0],
      ArrowRight: [0, befehl ? Infinity : 1],
      ArrowLeft: [0, befehl ? -Infinity : -1],
      PageDown: [seite, 0],
      PageUp: [-seite, 0],
      Home: [befehl ? -Infinity : 0, -Infinity],
      End: [befehl ? Infinity : 0, Infinity],
    };
    const weg = wege[e.key];
    if (!weg || !zeilen.length) return;
    e.preventDefault();
    const z = Math.max(0, Math.min(letzte.z, wahl.z1 + weg[0]));
    const s = Math.max(0, Math.min(letzte.s, wahl.s1 + weg[1]));
    setWahl(e.shiftKey ? { ...wahl, z1: z, s1: s } : { z0: z, s0: s, z1: z, s1: s });
    reihen.scrollToIndex(z);
    spalten.scrollToIndex(s);
  };

  const zelle = zeilen[wahl.z0]?.[wahl.s0];
  const gewaehlt = (Math.abs(wahl.z1 - wahl.z0) + 1) * (Math.abs(wahl.s1 - wahl.s0) + 1);
  const voll = { width: randbreite + spalten.getTotalSize(), height: KOPF + reihen.getTotalSize() };
  return (
    <>
      <Werkzeuge>
        <small>{mehrzahl(zeilen.length, "Zeile", "Zeilen")}</small>
      </Werkzeuge>
      <div className="qd-zellzeile">
        <b>
          {buchstaben(wahl.s0)}
          {wahl.z0 + 1}
        </b>
        {zelle?.formel && <small title="Der gespeicherte Wert einer Formel">Formel</small>}
        <span>
          {gewaehlt > 1
            ? mehrzahl(gewaehlt, "Zelle", "Zellen") + " gewählt"
            : zellentext(zelle).slice(0, GANZE_ZELLE)}
        </span>
      </div>
      <div
        ref={rolle}
        className="qd-blatt"
        role="grid"
        aria-label={name.slice(0, BLATTNAME)}
        aria-rowcount={zeilen.length}
        aria-colcount={breiten.length}
        tabIndex={0}
        data-fokus
        onKeyDown={taste}
        onPointerDown={beginne}
        onPointerMove={ziehe}
        onPointerUp={() => (zieht.current = false)}
      >
        <div style={voll}>
          <div className="qd-blattkopf" style={{ height: KOPF, width: voll.width }}>
            <span className="qd-blattecke" style={{ width: randbreite }} />
            {sichtbar.map((s) => (
              <span
                key={s.index}
                className={klassen(
                  s.index >= Math.min(wahl.s0, wahl.s1) && s.index <= Math.max(wahl.s0, wahl.s1) && "qd-an",
                )}
                style={{ left: randbreite + s.start, width: s.size }}
              >
                {buchstaben(s.index)}
              </span>
            ))}
          </div>
          {reihen.getVirtualItems().map((z) => (
            <Reihe
              key={z.index}
              nummer={z.index}
              zeile={zeilen[z.index]!}
              oben={KOPF + z.start}
              breite={voll.width}
              randbreite={randbreite}
              spalten={sichtbar}
              wahl={
                z.index >= Math.min(wahl.z0, wahl.z1) && z.index <= Math.max(wahl.z0, wahl.z1) ? wahl : null
              }
            />
          ))}
        </div>
      </div>
    </>
  );
}

interface ReiheEigenschaften {
  nummer: number;
  zeile: Tabellenzeile;
  oben: number;
  breite: number;
  randbreite: number;
  spalten: readonly VirtualItem[];
  /** Null where it touches nothing of this row. */
  wahl: Bereich | null;
}

/** One row. While the sheet scrolls, only those that come into view are drawn. */
const Reihe = memo(function Reihe({
  nummer,
  zeile,
  oben,
  breite,
  randbreite,
  spalten,
  wahl,
}: ReiheEigenschaften) {
  return (
    <div
      className="qd-blattzeile"
      role="row"
      aria-rowindex={nummer + 1}
      style={{ top: oben, height: ZEILE, width: breite }}
    >
      <span className={klassen("qd-blattrand", wahl && "qd-an")} style={{ width: randbreite }}>
        {nummer + 1}
      </span>
      {spalten.map((s) => {
        const feld = zeile[s.index];
        const an =
          wahl !== null && s.index >= Math.min(wahl.s0, wahl.s1) && s.index <= Math.max(wahl.s0, wahl.s1);
        if (!feld?.text && !an) return null;
        return (
          <span
            key={s.index}
            role="gridcell"
            aria-colindex={s.index + 1}
            aria-selected={an}
            className={klassen(
              feld?.zahl && "qd-zahl",
              feld?.formel && "qd-formel",
              an && "qd-an",
              nummer === wahl?.z0 && s.index === wahl.s0 && "qd-hier",
              // A text goes on over empty cells beside it.
              feld?.text && !feld.zahl && !zeile[s.index + 1]?.text && "qd-weit",
            )}
            style={{ left: randbreite + s.start, width: s.size }}
          >
            {zellentext(feld).slice(0, IM_BLATT)}
          </span>
        );
      })}
    </div>
  );
});
