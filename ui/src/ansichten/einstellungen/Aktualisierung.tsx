import { useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { Abschnitt } from "../../teile/Abschnitt";
import { frage } from "../../teile/Dialog";
import { Knopf } from "../../teile/Knopf";
import { Fehlerleiste, Gerippe, Leiste } from "../../teile/Zustand";

export function Aktualisierung() {
  const { wert: f, fehler, laedt, neu } = useLaden("fassung", befehle.update_pruefen);
  const [laeuft, setLaeuft] = useState(false);
  const [klage, setKlage] = useState<string | null>(null);
  const spieleEin = async () => {
    const antwort = await frage({
      titel: `QXV Vemra ${f?.neue} einspielen?`,
      text: "QXV Vemra startet dabei neu. Angefangene Texte bleiben erhalten, Kennwörter und Angaben zu neuen Verbindungen nicht.",
      ja: "Einspielen und neu starten",
    });
    if (antwort !== "ja") return;
    setKlage(null);
    setLaeuft(true);
    try {
      await befehle.update_einspielen();
    } catch (e) {
      setKlage(fehlertext(e));
      setLaeuft(false);
    }
  };
  return (
    <Abschnitt titel={f?.verfuegbar ? `Fassung ${f.neue} liegt bereit` : "Fassung"}>
      <Fehlerleiste text={fehler} onErneut={neu} />
      {!f && laedt && <Gerippe zeilen={2} />}
      {f && (
        <p>
          Hier läuft Fassung {f.jetzige}.{f.eingerichtet && !f.verfuegbar && " Das ist die neueste."}
        </p>
      )}
      {f && !f.eingerichtet && <Leiste>Der Update-Weg ist nicht eingerichtet.</Leiste>}
      {f?.hinweise && <p className="qd-neuerungen">{f.hinweise}</p>}
      {klage && <Leiste art="fehler">{klage}</Leiste>}
      {laeuft && <p role="status">Die neue Fassung wird geholt und geprüft. Danach startet QXV Vemra neu.</p>}
      {f?.eingerichtet && (
        <div className="qd-knopfreihe">
          {f.verfuegbar ? (
            <Knopf art="haupt" beschaeftigt={laeuft} onClick={spieleEin}>
              Einspielen …
            </Knopf>
          ) : (
            <Knopf beschaeftigt={laedt} onClick={neu}>
              Noch einmal nachsehen
            </Knopf>
          )}
        </div>
      )}
    </Abschnitt>
  );
}
