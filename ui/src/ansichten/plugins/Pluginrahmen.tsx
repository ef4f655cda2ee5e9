import { useEffect, useLayoutEffect, useState } from "react";
import { useSpeicher } from "../../grund/speicher";
import { Symbolknopf } from "../../teile/Knopf";
import { gaeste, type Gast } from "./gaeste";
import { gestalte, meldeGezeigte } from "./gastgeber";
import { gezeigtesWerkzeug } from "./werkzeugleiste";
import "./Plugins.css";

/** A plugin's page. `kontext` is what it is shown beside. */
export function Pluginrahmen({ gast, kontext = {} }: { gast: Gast; kontext?: Record<string, string> }) {
  const { plugin, ursprung, seite, id, titel, angaben } = gast;
  const abfrage = new URLSearchParams({ host: location.origin, beitrag: id, ...angaben });
  useLayoutEffect(meldeGezeigte); // before the page's first script runs
  useEffect(() => meldeGezeigte, []); // after its last
  return (
    <iframe
      className="qd-pluginrahmen"
      title={titel}
      src={`${ursprung}/${seite}?${abfrage.toString()}`}
      sandbox="allow-scripts allow-same-origin"
      loading="lazy"
      data-tamrek-plugin={plugin}
      data-plugin-context={JSON.stringify(kontext)}
      onLoad={(e) => gestalte(e.currentTarget)}
    />
  );
}

/** What plugins have to say about the open message. */
export function Pluginauskunft({ id, konto }: { id: string; konto: string }) {
  const alle = useSpeicher(gaeste);
  const [gezeigt, setGezeigt] = useState(true);
  // Its page would go on working while another view is shown.
  useLayoutEffect(() => {
    setGezeigt(true);
    return () => setGezeigt(false);
  }, []);
  if (!gezeigt) return null;
  return alle
    .filter((g) => g.ort === "mail-kontext")
    .map((g) => (
      <section key={`${g.plugin} ${g.id}`} className="qd-block qd-pluginauskunft">
        <h2>{g.titel}</h2>
        <Pluginrahmen gast={g} kontext={{ id, konto }} />
      </section>
    ));
}

/** The buttons with which plugins open a page beside the view. */
export function Pluginknoepfe() {
  const alle = useSpeicher(gaeste);
  const gezeigt = useSpeicher(gezeigtesWerkzeug);
  return alle
    .filter((g) => g.ort === "werkzeugleiste")
    .map((g) => (
      <Symbolknopf
        key={`${g.plugin} ${g.id}`}
        symbol={g.icon}
        titel={g.titel}
        an={g === gezeigt}
        onClick={() => gezeigtesWerkzeug.setze(g === gezeigt ? null : g)}
      />
    ));
}

/** The page that such a button has opened. */
export function Plugintafel() {
  const gast = useSpeicher(gezeigtesWerkzeug);
  return (
    gast && (
      <aside className="qd-tafel qd-plugintafel" aria-label={gast.titel}>
        <header>
          <strong>{gast.titel}</strong>
          <Symbolknopf symbol="x" titel="Schließen" onClick={() => gezeigtesWerkzeug.setze(null)} />
        </header>
        <Pluginrahmen key={`${gast.plugin} ${gast.id}`} gast={gast} />
      </aside>
    )
  );
}
