import { klassen } from "../../grund/text";
import { ohneRichtungen } from "../../grund/aufwand";
import { Verweistext } from "../../teile/Verweistext";

/** Plain text with its lines as they were written. `inSpalten`: its blanks say where something stands. */
export function Fliesstext({
  absaetze,
  inSpalten = false,
}: {
  absaetze: readonly string[];
  inSpalten?: boolean;
}) {
  return (
    <div className={klassen("qd-lesen-text", inSpalten && "qd-lesen-spalten")}>
      {absaetze.map((absatz, i) => (
        <p key={i}>
          <Verweistext text={ohneRichtungen(absatz)} />
        </p>
      ))}
    </div>
  );
}
