import { Ikone } from "../../teile/Ikone";
import "./Haken.css";

const HAKEN = <Ikone name="check" />;

/**
 * The circle in a row, for `onHaken` of its list. The keys of the list do the same, and its rows say what is done: screen
 * readers pass over a row that holds a control.
 */
export const Zeilenhaken = () => (
  <span aria-hidden="true" data-haken="" className="qd-haken">
    {HAKEN}
  </span>
);

/** The circle that ticks a task off. Below `qd-erledigt` it is filled. */
export function Haken({ a, onHaken }: { a: { titel: string; erledigt: boolean }; onHaken: () => unknown }) {
  return (
    <button
      type="button"
      className="qd-haken"
      aria-label={`„${a.titel}“ erledigt`}
      aria-pressed={a.erledigt}
      onClick={onHaken}
    >
      {HAKEN}
    </button>
  );
}
