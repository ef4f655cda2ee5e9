import { Verweistext } from "../../teile/Verweistext";

/** Plain text with its lines as they were written. */
export function Fliesstext({ absaetze }: { absaetze: readonly string[] }) {
  return (
    <div className="qd-lesen-text">
      {absaetze.map((absatz, i) => (
        <p key={i}>
          <Verweistext text={absatz} />
        </p>
      ))}
    </div>
  );
}
