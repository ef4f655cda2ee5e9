import { Suspense } from "react";
import { useSpeicher } from "../../grund/speicher";
import { klassen } from "../../grund/text";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { postfaecher } from "../../zustand/postfach";
import { abgleich, gleicheAb } from "../../zustand/takte";
import { Assistentenknopf } from "../assistent/Assistent";
import { Erinnerungsglocke } from "../erinnerungen/Erinnerungen";
import { Pluginknoepfe } from "../plugins/Pluginrahmen";
import { NEUE_NACHRICHT, type Hauptansicht } from "./ansichten";
import { Fortschrittszeile } from "./Fortschrittszeile";
import "./Kopf.css";

/** The top bar, in every view the same: make something new, the view's own part, the state of the sync. */
export function Kopf({ ansicht }: { ansicht: Hauptansicht }) {
  const laeuft = useSpeicher(abgleich, (a) => a.laeuft);
  const mitKonto = useSpeicher(postfaecher, (p) => Boolean(p.konten?.length));
  const { Kopf: Eigenes, neu = NEUE_NACHRICHT, gleicheAb: hole = gleicheAb } = ansicht;
  return (
    <header className="qd-kopf">
      <div className="qd-kopf-links">
        <Knopf
          art="haupt"
          symbol={neu.symbol}
          disabled={neu === NEUE_NACHRICHT && !mitKonto}
          title={`${neu.text} (Strg+N)`}
          onClick={neu.tu}
        >
          {neu.text}
        </Knopf>
      </div>
      <div className="qd-kopf-eigenes">
        <Suspense>{Eigenes && <Eigenes />}</Suspense>
      </div>
      <Fortschrittszeile />
      <Pluginknoepfe />
      <Erinnerungsglocke />
      {hole && (
        <Symbolknopf
          symbol="arrows-clockwise"
          titel="Abgleichen"
          className={klassen("qd-kopf-abgleich", laeuft && "qd-dreht")}
          disabled={!mitKonto}
          beschaeftigt={laeuft}
          onClick={hole}
          onUngeduld={() => melde("Der Abgleich läuft noch und wartet auf den Server.")}
        />
      )}
      <Assistentenknopf />
    </header>
  );
}
