import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { Abschnitt } from "../../teile/Abschnitt";
import { Schalter } from "../../teile/Feld";
import { meldeFehler } from "../../teile/Meldungen";
import { Leiste } from "../../teile/Zustand";
import { useEinstellung } from "./useEinstellung";

export function Benachrichtigungen() {
  const alle = useEinstellung("an", befehle.meldungen_an, (an) => befehle.meldungen_setzen({ an }));
  const einzeln = useLaden("einzeln", befehle.meldungen_postfaecher);
  const setze = (adresse: string, an: boolean) => {
    einzeln.aendere((liste) => liste.map((p) => (p.adresse === adresse ? { ...p, an } : p)));
    befehle.meldungen_fuer_setzen({ adresse, an }).catch((e: unknown) => {
      meldeFehler(e);
      einzeln.neu();
    });
  };
  const fehler = alle.fehler ?? einzeln.fehler;
  return (
    <>
      {fehler && <Leiste art="fehler">{fehler}</Leiste>}
      <Abschnitt titel="Neue Nachrichten">
        <Schalter an={alle.wert ?? false} disabled={alle.wert === undefined} onAn={alle.aendere}>
          Neue Nachrichten auf dem Bildschirm melden
        </Schalter>
      </Abschnitt>
      {einzeln.wert && einzeln.wert.length > 0 && (
        <Abschnitt
          titel="Postfächer"
          text={alle.wert === false ? "Gilt, sobald Meldungen wieder eingeschaltet sind." : undefined}
        >
          {einzeln.wert.map((p) => (
            <Schalter
              key={p.adresse}
              an={p.an}
              hinweis={p.name && p.name !== p.adresse ? p.adresse : undefined}
              onAn={(an) => setze(p.adresse, an)}
            >
              {p.name || p.adresse}
            </Schalter>
          ))}
        </Abschnitt>
      )}
    </>
  );
}
