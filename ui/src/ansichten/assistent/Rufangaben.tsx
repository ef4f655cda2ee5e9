import { useMemo } from "react";
import { unverdreht } from "../../grund/argumente";
import { klassen } from "../../grund/text";
import { angaben } from "./freigabe";
import "./Rufangaben.css";

/** All that a call of a tool will do, before the user decides on it. */
export function Rufangaben({ argumente }: { argumente: unknown }) {
  const zeilen = useMemo(() => angaben(argumente), [argumente]);
  return (
    <dl className="qd-rufangaben">
      {zeilen.map((a) => (
        <div key={a.name} className={klassen(a.lang && "qd-lang")}>
          <dt>{a.name}</dt>
          <dd>
            {a.weg.map((z, i) => (
              <del key={i}>{unverdreht(z)}</del>
            ))}
            {a.zeilen.map((z, i) => (
              <span key={i}>{unverdreht(z)}</span>
            ))}
          </dd>
        </div>
      ))}
    </dl>
  );
}
