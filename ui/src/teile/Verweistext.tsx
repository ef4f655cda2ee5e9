import { Fragment } from "react";
import { umbruchteile } from "../grund/endlos";
import { mitVerweisen } from "../grund/verweise";
import { oeffneLink } from "./fenster";

/** Plain text that wraps even within a word without an end. */
export function Umbruchtext({ text }: { text: string }) {
  const teile = umbruchteile(text);
  if (teile.length === 1) return text;
  return teile.map((t, i) => (
    <Fragment key={i}>
      {i > 0 && <wbr />}
      {t}
    </Fragment>
  ));
}

/** Plain text in which web and mail addresses can be clicked. */
export function Verweistext({ text }: { text: string }) {
  return mitVerweisen(text).map((teil, n) =>
    typeof teil === "string" ? (
      <Umbruchtext key={n} text={teil} />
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
  );
}
