import { ohneRichtungen } from "../../grund/aufwand";
import { Verweistext } from "../../teile/Verweistext";

/** Plain text with its lines and blanks as they were written. */
export function Fliesstext({ absaetze }: { absaetze: readonly string[] }) {
  return (
    <div className="qd-lesen-text">
      {absaetze.map((absatz, i) => (
        <p key={i}>
          <Verweistext text={ohneRichtungen(absatz)} />
        </p>
      ))}
    </div>
  );
}
