import { Fragment, useMemo, useState } from "react";
import { absatzteile } from "../../grund/ausschnitt";
import { umbruchteile } from "../../grund/endlos";
import { mitVerweisen } from "../../grund/verweise";
import { oeffneLink } from "../../teile/fenster";
import { Teilwahl } from "../../teile/Teilwahl";

/** Plain text with its lines as they were written; web and mail addresses can be clicked. */
export function Fliesstext({ absaetze }: { absaetze: readonly string[] }) {
  const teile = useMemo(() => absatzteile(absaetze), [absaetze]);
  const [gewaehlt, setTeil] = useState(0);
  const teil = Math.min(gewaehlt, teile.length - 1);
  return (
    <div className="qd-lesen-text">
      <Teilwahl teil={teil} teile={teile.length} onTeil={setTeil} />
      {teile[teil]!.map((absatz, i) => (
        <p key={i}>
          {mitVerweisen(absatz).map((teil, n) =>
            typeof teil === "string" ? (
              umbruchteile(teil).map((t, i) => (
                <Fragment key={i}>
                  {i > 0 && <wbr />}
                  {t}
                </Fragment>
              ))
            ) : (
              <a
                key={n}
                href={teil.ziel}
                title={teil.ziel}
                onClick={(e) => {
                  e.preventDefault();
                  oeffneLink(teil.ziel);
                }}
              >
                {teil.text}
              </a>
            ),
          )}
        </p>
      ))}
    </div>
  );
}
