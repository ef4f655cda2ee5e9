import { Fragment } from "react";
import { umbruchteile } from "../../grund/endlos";
import { mitVerweisen } from "../../grund/verweise";
import { oeffneLink } from "../../teile/fenster";

/** Plain text with its lines as they were written; web and mail addresses can be clicked. */
export function Fliesstext({ absaetze }: { absaetze: readonly string[] }) {
  return (
    <div className="qd-lesen-text">
      {absaetze.map((absatz, i) => (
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
