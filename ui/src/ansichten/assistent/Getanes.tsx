import { unverdreht } from "../../grund/argumente";
import { useSpeicher } from "../../grund/speicher";
import { Ikone } from "../../teile/Ikone";
import { postfaecher } from "../../zustand/postfach";
import { neuIn, wesentliches } from "./freigabe";
import { liesGetanes } from "./protokoll";
import { Rufangaben } from "./Rufangaben";
import "./Getanes.css";

/** One line for a change, which opens to all that it was; why something was not done stands there at once. */
export function Getanes({ text }: { text: string }) {
  const mehrere = useSpeicher(postfaecher, (p) => (p.konten?.length ?? 0) > 1);
  const g = liesGetanes(text);
  if (!g) return <p className="qd-schritt">{text}</p>;
  if (g.grund !== null && !g.name) return <p className="qd-getanes qd-nichts">{g.grund}</p>;
  if (g.grund !== null)
    return (
      <p className="qd-getanes qd-nicht">
        <Ikone name="warning-circle" />
        <span>
          <strong>Nicht ausgeführt</strong>
          {` · ${g.name}`}
          <small>{g.grund}</small>
        </span>
      </p>
    );
  return (
    <details className="qd-getanes">
      <summary>
        <Ikone name="check-circle" />
        <span>
          {unverdreht(g.name)}
          {!g.gefragt && (
            <small>
              {unverdreht(
                [wesentliches(g.argumente), mehrere && neuIn(g.argumente)].filter(Boolean).join(" · "),
              )}
            </small>
          )}
          {g.hinweis && <small>{g.hinweis}</small>}
        </span>
      </summary>
      <Rufangaben argumente={g.argumente} />
    </details>
  );
}
