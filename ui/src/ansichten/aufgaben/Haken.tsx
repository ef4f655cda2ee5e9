import { Ikone } from "../../teile/Ikone";
import "./Haken.css";

/** The circle that ticks a task off. Below `qd-erledigt` it is filled. */
export function Haken({
  a,
  onHaken,
  inListe,
}: {
  a: { titel: string; erledigt: boolean };
  onHaken: () => unknown;
  /** There the keys of the list do the same, and its rows say what is done. */
  inListe?: boolean;
}) {
  return (
    <button
      type="button"
      tabIndex={inListe ? -1 : undefined}
      aria-hidden={inListe}
      className="qd-haken"
      aria-label={`„${a.titel}“ erledigt`}
      aria-pressed={a.erledigt}
      onClick={(e) => {
        e.stopPropagation();
        onHaken();
      }}
      onDoubleClick={(e) => e.stopPropagation()}
    >
      <Ikone name="check" />
    </button>
  );
}
