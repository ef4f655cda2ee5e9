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
  /**
   * There the keys of the list do the same, and its rows say what is done. Screen readers pass over a row that holds
   * a control.
   */
  inListe?: boolean;
}) {
  const haken = <Ikone name="check" />;
  return inListe ? (
    <span
      aria-hidden="true"
      className="qd-haken"
      onClick={(e) => {
        e.stopPropagation();
        onHaken();
      }}
      onDoubleClick={(e) => e.stopPropagation()}
    >
      {haken}
    </span>
  ) : (
    <button
      type="button"
      className="qd-haken"
      aria-label={`„${a.titel}“ erledigt`}
      aria-pressed={a.erledigt}
      onClick={onHaken}
    >
      {haken}
    </button>
  );
}
