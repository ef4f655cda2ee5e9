import { befehle } from "../../../befehle";
import { useUnfertig } from "../../../grund/getipptes";
import { useLaden } from "../../../grund/laden";
import { Auswahl, Schalter, Textblock } from "../../../teile/Feld";
import { Knopf } from "../../../teile/Knopf";
import { meldeFehler } from "../../../teile/Meldungen";
import { LAENGEN } from "../../../teile/modell/laengen";
import { Abschnitt } from "../../../teile/Abschnitt";
import { useEinstellung } from "../useEinstellung";

const UMFANG = [
  ["", "Wie allgemein"],
  ["voll", "Von selbst"],
  ["knopf", "Nur auf Klick"],
  ["aus", "Aus"],
] as const;

/** What the model does by itself, and for whom. */
export function Einschaetzungen() {
  const von = useEinstellung("automatisch", befehle.ki_automatisch, (an) =>
    befehle.ki_automatisch_setzen({ an }),
  );
  const laenge = useEinstellung("laenge", befehle.ki_laenge, (wert) =>
    befehle.ki_laenge_setzen({ laenge: wert }),
  );
  const { wert: umfaenge, neu } = useLaden("umfaenge", befehle.ki_umfaenge);
  return (
    <>
      <Abschnitt
        titel="Einschätzungen und Antworten"
        text="Steht ein Postfach auf „Aus“, geht nichts daraus an die KI: auch nicht, wenn du darum bittest."
      >
        <Schalter
          an={von.wert ?? false}
          disabled={von.wert === undefined}
          onAn={von.aendere}
          hinweis="Sonst erst, wenn du bei einer Nachricht darum bittest."
        >
          Nachrichten im Posteingang von selbst zusammenfassen
        </Schalter>
        {umfaenge?.map((u) => (
          <Auswahl
            key={u.konto}
            name={u.konto}
            wert={u.eigen ? u.wirksam : ""}
            wahl={UMFANG}
            onWert={(umfang) =>
              befehle
                .ki_umfang_setzen({ konto: u.konto, umfang: umfang || null })
                .then(neu, (e: unknown) => meldeFehler(e))
            }
          />
        ))}
        <Auswahl
          name="Länge vorbereiteter Antworten"
          wert={laenge.wert ?? "mittel"}
          wahl={LAENGEN}
          disabled={laenge.wert === undefined}
          onWert={laenge.aendere}
        />
      </Abschnitt>
      <Sperrliste />
    </>
  );
}

function Sperrliste() {
  const { wert: liste, neu } = useLaden("gesperrt", befehle.ki_gesperrt);
  const { wert, offen, aendere, gesichert } = useUnfertig("nie zusammenfassen", {
    text: liste?.join("\n") ?? "",
  });
  return (
    <Abschnitt
      titel="Nie zusammenfassen"
      text="Nachrichten dieser Absender gehen nicht von selbst an das Modell, auch nicht im Verlauf anderer und für die Suche nach Bedeutung: je Zeile eine Adresse oder eine Domäne."
    >
      <Textblock
        name="Absender"
        rows={4}
        wert={wert.text}
        disabled={!liste}
        onWert={(text) => aendere({ text })}
        placeholder={"newsletter@beispiel.de\nbeispiel.com"}
      />
      <div className="qd-knopfreihe">
        <Knopf
          disabled={!liste || !offen}
          onClick={() =>
            befehle.ki_gesperrt_setzen({ liste: wert.text.split("\n") }).then(
              () => {
                gesichert();
                neu();
              },
              (e: unknown) => meldeFehler(e),
            )
          }
        >
          Speichern
        </Knopf>
      </div>
    </Abschnitt>
  );
}
