import { Ikone } from "../../teile/Ikone";
import "./Haken.css";

/** The circle that ticks a task off. Below `qd-erledigt` it is filled. */
export function Haken({
  a,
  onHaken,
  ...rest
}: {
  a: { titel: string; erledigt: boolean };
  onHaken: () => unknown;
  /** -1 where the keys of a list do the same. */
  tabIndex?: number;
}) {
  return (
    <button
      type="button"
      {...rest}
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
