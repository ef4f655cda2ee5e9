import { useCallback, useMemo, type CSSProperties } from "react";
import { klassen } from "../../grund/text";
import { Umbruchtext } from "../../teile/Verweistext";
import type { Absatz, Lauf } from "../../typenDienste";
import { Stufen } from "./Stufen";
import { schnitte, type Block, type Stueck } from "./zerlegen";

/** Characters in a line of plain text, as a first guess. */
const JE_ZEILE = 50;

/** A text document as pages of paper without an end. */
export function Schriftstueck({ stuecke }: { stuecke: readonly Stueck[] }) {
  const zeilen = useMemo(() => stuecke.map((s) => s.zeilen), [stuecke]);
  const stufe = useCallback(
    (i: number) => stuecke[i]!.bloecke.map((b, j) => <Blockansicht key={j} b={b} />),
    [stuecke],
  );
  return <Stufen klasse="qd-papier" zeilen={zeilen} stufe={stufe} />;
}

function Blockansicht({ b }: { b: Block }) {
  if (b.art === "absatz") return <Zeilen a={b} />;
  const gesamt = b.breiten?.reduce((summe, breite) => summe + breite, 0) ?? 0;
  return (
    <table className={klassen(b.breiten && "qd-geteilt")}>
      <colgroup>
        {b.breiten?.map((breite, i) => (
          <col key={i} style={{ width: `${(100 * breite) / gesamt}%` }} />
        ))}
      </colgroup>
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

export function Klartext({ text, kodierung }: { text: string; kodierung: string }) {
  const stellen = useMemo(() => schnitte(text), [text]);
  const zeilen = useMemo(
    () => stellen.map((von, i) => ((stellen[i + 1] ?? text.length) - von) / JE_ZEILE),
    [text, stellen],
  );
  const stufe = useCallback((i: number) => text.slice(stellen[i], stellen[i + 1]), [text, stellen]);
  return (
    <>
      <Stufen klasse="qd-klartext" zeilen={zeilen} stufe={stufe} />
      <footer>{kodierung}</footer>
    </>
  );
}
