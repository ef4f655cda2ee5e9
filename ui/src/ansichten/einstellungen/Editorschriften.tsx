import { useEffect, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { mehrzahl } from "../../grund/text";
import { leitung } from "../../leitung";
import { Abschnitt } from "../../teile/Abschnitt";
import { Knopf } from "../../teile/Knopf";
import { Fehlerleiste, Leiste } from "../../teile/Zustand";
import type { Schriftenstand } from "../../typenDienste";
import { editor, ladeEditor } from "../bearbeiten/bearbeiten";

/** Which fonts the document editor offers. */
export function Editorschriften() {
  const da = useSpeicher(editor, (e) => e?.da);
  useEffect(ladeEditor, []);
  return da && <Schriften />;
}

function Schriften() {
  const { wert, fehler, neu, aendere } = useLaden("schriften", befehle.schriften_stand);
  const [klage, setKlage] = useState("");
  const [fortschritt, setFortschritt] = useState("");
  const tu = async (was: () => Promise<Schriftenstand>) => {
    setKlage("");
    try {
      const stand = await was();
      aendere(() => stand);
    } catch (e) {
      setKlage(fehlertext(e));
    }
    setFortschritt("");
  };
  return (
    <Abschnitt
      titel="Schriften im Editor"
      text="Der Editor bringt eigene Schriften mit. Die dieses Rechners kannst du dazunehmen."
    >
      <Fehlerleiste text={fehler} onErneut={neu} />
      {klage && <Leiste art="fehler">{klage}</Leiste>}
      {wert && (
        <p role="status">
          {fortschritt ||
            (wert.da
              ? `${mehrzahl(wert.familien, "Schrift", "Schriften")} aus ${mehrzahl(wert.dateien, "Datei", "Dateien")} dazugenommen.`
              : "Nur die eigenen Schriften des Editors.")}
          <br />
          <small>{wert.quellen.join(", ")}</small>
        </p>
      )}
      {wert?.klagen.map((text) => (
        <Leiste key={text} art="warnung">
          {text}
        </Leiste>
      ))}
      <div className="qd-knopfreihe">
        <Knopf onClick={() => tu(() => leitung(setFortschritt).befehle.schriften_bauen())}>
          Schriften einlesen
        </Knopf>
        {wert?.da && <Knopf onClick={() => tu(befehle.schriften_verwerfen)}>Verwerfen</Knopf>}
      </div>
    </Abschnitt>
  );
}
