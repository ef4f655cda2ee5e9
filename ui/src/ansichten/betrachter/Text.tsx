import { useCallback, useMemo, type CSSProperties } from "react";
import { klassen } from "../../grund/text";
import { Umbruchtext } from "../../teile/Verweistext";
import type { Absatz, Lauf, Tabelle } from "../../typenDienste";
import { Stufen } from "./Stufen";

/** About how many lines and cells are laid out at a time. */
const JE_STUFE = 150;
const ZEICHEN_JE_STUFE = 30_000;
/** The parts of a table have columns of their own, so only one that takes long comes in parts. */
const JE_TABELLE = 10 * JE_STUFE;

type Block = Absatz | Tabelle;
type Zeile = Tabelle["zeilen"][number];

const summe = <T,>(teile: readonly T[], mass: (teil: T) => number) => teile.reduce((s, t) => s + mass(t), 0);
const laufgewicht = (l: Lauf) => 0.1 + (l.text.length * JE_STUFE) / ZEICHEN_JE_STUFE;
const absatzgewicht = (a: Pick<Absatz, "laeufe">) => 1 + summe(a.laeufe, laufgewicht);
const zeilengewicht = (z: Zeile) => summe(z, (zelle) => 0.3 + summe(zelle.absaetze, absatzgewicht));
const gewicht = (b: Block) => (b.art === "absatz" ? absatzgewicht(b) : summe(b.zeilen, zeilengewicht));

function buendel<T>(teile: readonly T[], mass: (teil: T) => number, hoechstens = JE_STUFE): T[][] {
  const alle: T[][] = [[]];
  let voll = 0;
  for (const teil of teile) {
    if (voll >= hoechstens) {
      alle.push([]);
      voll = 0;
    }
    alle.at(-1)!.push(teil);
    voll += mass(teil);
  }
  return alle;
}

/** Parts of a paragraph that never ends. */
function absatzteile<A extends Pick<Absatz, "laeufe">>(a: A): A[] {
  if (absatzgewicht(a) <= JE_STUFE) return [a];
  const laeufe = a.laeufe.flatMap((l) => {
    const stellen = schnitte(l.text, " ");
    return stellen.map((von, i) => ({ ...l, text: l.text.slice(von, stellen[i + 1]) }));
  });
  return buendel(laeufe, laufgewicht).map((teil) => ({ ...a, laeufe: teil }));
}

/** A row that is longer than a table's part goes on in further rows. */
function zeilenteile(z: Zeile): Zeile[] {
  if (zeilengewicht(z) <= JE_TABELLE) return [z];
  const zellen = z.map((zelle) => buendel(zelle.absaetze.flatMap(absatzteile), absatzgewicht));
  const hoechste = zellen.reduce((h, teile) => Math.max(h, teile.length), 0);
  return Array.from({ length: hoechste }, (_, i) =>
    z.map((zelle, s) => ({ ...zelle, absaetze: zellen[s]![i] ?? [] })),
  );
}

/** Parts of a table with thousands of rows, and of whatever else takes long. */
function zerlegt(b: Block): Block[] {
  if (b.art === "absatz") return absatzteile(b);
  const zeilen = b.zeilen.flatMap(zeilenteile);
  const hoechstens = zeilen.length > b.zeilen.length ? JE_STUFE : JE_TABELLE;
  return buendel(zeilen, zeilengewicht, hoechstens).map((teil) => ({ ...b, zeilen: teil }));
}

/** A text document as pages of paper without an end. */
export function Schriftstueck({ bloecke }: { bloecke: readonly Block[] }) {
  const stuecke = useMemo(() => buendel(bloecke.flatMap(zerlegt), gewicht), [bloecke]);
  const stufe = useCallback(
    (i: number) => stuecke[i]!.map((b, j) => <Blockansicht key={j} b={b} />),
    [stuecke],
  );
  return <Stufen klasse="qd-papier" anzahl={stuecke.length} stufe={stufe} />;
}

function Blockansicht({ b }: { b: Block }) {
  if (b.art === "absatz") return <Zeilen a={b} />;
  return (
    <table>
      <tbody>
        {b.zeilen.map((zeile, i) => (
          <tr key={i}>
            {zeile.map((zelle, j) => (
              <td key={j}>
                {zelle.absaetze.map((a, k) => (
                  <Zeilen key={k} a={a} />
                ))}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function Zeilen({ a: { stil, laeufe } }: { a: Pick<Absatz, "stil" | "laeufe"> }) {
  const nummeriert = stil.art === "liste" && stil.nummeriert;
  const text = laeufe.map((l, i) => <Stueck key={i} l={l} mitNummer={nummeriert && i === 0} />);
  switch (stil.art) {
    case "ueberschrift": {
      const Grad = `h${Math.min(6, Math.max(1, stil.grad))}` as "h1";
      return <Grad>{text}</Grad>;
    }
    case "liste":
      return (
        <p
          className={klassen("qd-punkt", nummeriert && "qd-nummeriert")}
          style={{ "--tiefe": stil.tiefe } as CSSProperties}
        >
          {text}
        </p>
      );
    case "zitat":
      return <blockquote>{text}</blockquote>;
    default:
      return <p>{text}</p>;
  }
}

function Stueck({ l, mitNummer }: { l: Lauf; mitNummer: boolean }) {
  // The number ends with a tab.
  const ende = mitNummer ? l.text.indexOf("\t") + 1 : 0;
  const text = ende ? (
    <>
      <span className="qd-nummer">{l.text.slice(0, ende)}</span>
      <Umbruchtext text={l.text.slice(ende)} />
    </>
  ) : (
    <Umbruchtext text={l.text} />
  );
  const art = klassen(
    l.fett && "qd-fett",
    l.kursiv && "qd-kursiv",
    l.unterstrichen && "qd-unter",
    l.durchgestrichen && "qd-durch",
  );
  return art ? <span className={art}>{text}</span> : text;
}

/** Cut after a line (or what else ends with `trenner`), or within one that never ends. */
function schnitte(text: string, trenner = "\n"): number[] {
  const stellen = [0];
  while (stellen.at(-1)! + ZEICHEN_JE_STUFE < text.length) {
    const ab = stellen.at(-1)! + ZEICHEN_JE_STUFE;
    const zeile = text.slice(ab, ab + ZEICHEN_JE_STUFE).indexOf(trenner);
    const ende = ab + Math.max(0, zeile);
    // Both halves of a character outside the basic plane stay together.
    stellen.push(ende + (zeile >= 0 || /[\uD800-\uDBFF]/.test(text[ende]!) ? 1 : 0));
  }
  return stellen;
}

export function Klartext({ text, kodierung }: { text: string; kodierung: string }) {
  const stellen = useMemo(() => schnitte(text), [text]);
  const stufe = useCallback((i: number) => text.slice(stellen[i], stellen[i + 1]), [text, stellen]);
  return (
    <>
      <Stufen klasse="qd-klartext" anzahl={stellen.length} stufe={stufe} />
      <footer>{kodierung}</footer>
    </>
  );
}
