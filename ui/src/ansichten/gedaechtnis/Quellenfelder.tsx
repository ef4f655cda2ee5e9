import { befehle } from "../../befehle";
import { beispiel } from "../../grund/argumente";
import { useLaden } from "../../grund/laden";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { Jsonfeld } from "../../teile/Jsonfeld";
import { Knopf } from "../../teile/Knopf";
import { Fehlerleiste } from "../../teile/Zustand";
import type { Referenz } from "../../typenAssistent";
import { zeige } from "../../zustand/weg";

/** Each must be the same in the question and in the answer, so that nobody else's value is compared. */
const ZUORDNUNGEN = [
  ["Kennung", "kennung", "kennungArgument", "kennungPfad"],
  ["Mandant", "mandant", "mandantArgument", "mandantPfad"],
  ["Konto", "konto", "kontoArgument", "kontoPfad"],
] as const;

async function ladeWerkzeuge() {
  const { verbindungen } = await befehle.anbindungen_stand();
  return verbindungen.flatMap(({ verbindung: v }) =>
    v.werkzeuge
      .filter((w) => v.aktiv && w.aktiv && w.wirkung === "lesen")
      .map((w) => ({
        anbindung: v.kennung,
        werkzeug: w.kennung,
        name: `${v.name}: ${w.beschreibung || w.kennung}`,
        argumente: beispiel(w.schema),
      })),
  );
}

/** Where the value stands in a connected system. Whoever set the connection up knows these particulars. */
export function Quellenfelder({
  referenz,
  onReferenz,
}: {
  referenz: Referenz | null;
  onReferenz: (neu: Referenz | null) => void;
}) {
  const { wert: werkzeuge, fehler, neu } = useLaden("lesewerkzeuge", ladeWerkzeuge);
  if (!werkzeuge) return <Fehlerleiste text={fehler} onErneut={neu} />;
  if (!werkzeuge.length && !referenz) {
    return (
      <>
        <p className="qd-gedaechtnis-neben">
          Dafür muss ein System deiner Firma angebunden sein, in dem Vemra nachsehen darf.
        </p>
        <div>
          <Knopf klein onClick={() => zeige("einstellungen", "anbindungen")}>
            Zu den Anbindungen
          </Knopf>
        </div>
      </>
    );
  }
  const stelle = werkzeuge.findIndex(
    (w) => w.anbindung === referenz?.anbindung && w.werkzeug === referenz.werkzeug,
  );
  const waehle = (i: number) => {
    const w = werkzeuge[i];
    if (!w) return onReferenz(null);
    onReferenz({
      mandant: "",
      konto: "",
      objekttyp: "",
      kennung: "",
      kennungArgument: "",
      mandantArgument: "",
      kontoArgument: "",
      kennungPfad: "",
      mandantPfad: "",
      kontoPfad: "",
      wertPfad: "",
      erwarteterWert: "",
      ...referenz,
      anbindung: w.anbindung,
      werkzeug: w.werkzeug,
      argumente: w.argumente,
    });
  };
  const setze = (teil: Partial<Referenz>) => onReferenz({ ...referenz!, ...teil });
  // One that is no longer there stays chosen until the user takes another.
  const weg = referenz && stelle < 0 ? [[-2, `${referenz.anbindung}: nicht verfügbar`] as const] : [];
  return (
    <>
      <Auswahl
        name="Nachsehen mit"
        wert={referenz ? (stelle < 0 ? -2 : stelle) : -1}
        wahl={[[-1, "Nicht vergleichen"], ...weg, ...werkzeuge.map((w, i) => [i, w.name] as const)]}
        onWert={(i) => i !== -2 && waehle(i)}
      />
      {referenz && (
        <>
          <p className="qd-gedaechtnis-neben">
            Diese Angaben kennt, wer die Anbindung eingerichtet hat. Pfade beginnen mit „/“, etwa „/kunde/id“.
          </p>
          <Textfeld
            name="Art des Eintrags"
            placeholder="Kunde"
            required
            wert={referenz.objekttyp}
            onWert={(objekttyp) => setze({ objekttyp })}
          />
          <Jsonfeld
            name="Anfrage"
            hinweis="Womit das System gefragt wird."
            wert={referenz.argumente}
            onWert={(neue) => setze({ argumente: (neue ?? {}) as Record<string, unknown> })}
          />
          {ZUORDNUNGEN.map(([name, wert, argument, pfad], i) => (
            <div key={wert} className="qd-quellenreihe">
              <Textfeld
                name={name}
                required={i === 0}
                wert={referenz[wert]}
                onWert={(t) => setze({ [wert]: t })}
              />
              <Textfeld
                name="Pfad in der Anfrage"
                required={referenz[wert] !== ""}
                pattern="/.*"
                wert={referenz[argument]}
                onWert={(t) => setze({ [argument]: t })}
              />
              <Textfeld
                name="Pfad in der Antwort"
                required={referenz[wert] !== ""}
                pattern="/.*"
                wert={referenz[pfad]}
                onWert={(t) => setze({ [pfad]: t })}
              />
            </div>
          ))}
          <div className="qd-quellenreihe">
            <Jsonfeld
              name="Erwarteter Wert"
              zeilen={1}
              hinweis={'Text in Anführungszeichen ("Gold"), Zahlen ohne.'}
              wert={referenz.erwarteterWert}
              onWert={(w) => setze({ erwarteterWert: w as Referenz["erwarteterWert"] })}
            />
            <Textfeld
              name="Pfad des Werts in der Antwort"
              pattern="/.*"
              wert={referenz.wertPfad}
              onWert={(wertPfad) => setze({ wertPfad })}
            />
          </div>
        </>
      )}
    </>
  );
}
