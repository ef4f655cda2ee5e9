import { useCallback, useMemo, type CSSProperties } from "react";
import { klassen } from "../../grund/text";
import type { Absatz, Lauf, Tabelle } from "../../typenDienste";
import { Stufen } from "./Stufen";

const JE_STUFE = 150;

/** Parts of a table with thousands of rows. */
function zerlegt(bloecke: readonly (Absatz | Tabelle)[]): (Absatz | Tabelle)[] {
  return bloecke.flatMap((b) => {
    if (b.art === "absatz" || b.zeilen.length <= JE_STUFE) return [b];
    const teile: Tabelle[] = [];
    for (let i = 0; i < b.zeilen.length; i += JE_STUFE)
      teile.push({ art: "tabelle", zeilen: b.zeilen.slice(i, i + JE_STUFE) });
    return teile;
  });
}

/** A text document as pages of paper without an end. */
export function Schriftstueck({ bloecke }: { bloecke: readonly (Absatz | Tabelle)[] }) {
  const stuecke = useMemo(() => {
    const alle: (Absatz | Tabelle)[][] = [[]];
    let gewicht = 0;
    for (const b of zerlegt(bloecke)) {
      if (gewicht >= JE_STUFE) {
        alle.push([]);
        gewicht = 0;
      }
      alle.at(-1)!.push(b);
      gewicht += b.art === "absatz" ? 1 : b.zeilen.length;
    }
    return alle;
  }, [bloecke]);
  const stufe = useCallback((i: number) => stuecke[i]!.map((b, j) => <Block key={j} b={b} />), [stuecke]);
  return <Stufen klasse="qd-papier" anzahl={stuecke.length} stufe={stufe} />;
}

function Block({ b }: { b: Absatz | Tabelle }) {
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
      {l.text.slice(ende)}
    </>
  ) : (
    l.text
  );
  const art = klassen(
    l.fett && "qd-fett",
    l.kursiv && "qd-kursiv",
    l.unterstrichen && "qd-unter",
    l.durchgestrichen && "qd-durch",
  );
  return art ? <span className={art}>{text}</span> : text;
}

const ZEICHEN_JE_STUFE = 30_000;

/** Cut after a line, or within one that never ends. */
function schnitte(text: string): number[] {
  const stellen = [0];
  while (stellen.at(-1)! + ZEICHEN_JE_STUFE < text.length) {
    const ab = stellen.at(-1)! + ZEICHEN_JE_STUFE;
    const zeile = text.indexOf("\n", ab);
    const ende = zeile < 0 || zeile > ab + ZEICHEN_JE_STUFE ? ab : zeile;
    // Both halves of a character outside the basic plane stay together.
    stellen.push(ende + (zeile === ende || /[\uD800-\uDBFF]/.test(text[ende]!) ? 1 : 0));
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
