import { befehle } from "../../befehle";
import { useUnfertig } from "../../grund/getipptes";
import { useLaden } from "../../grund/laden";
import { zahl } from "../../grund/text";
import { Abschnitt } from "../../teile/Abschnitt";
import { Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Fehlerleiste, Leiste } from "../../teile/Zustand";
import { versuche } from "./versuche";

export function Datenschutz() {
  return (
    <>
      <Verschluesselung />
      <Protokoll />
    </>
  );
}

// Only Windows encrypts files for a program.
const GIBT_ES = /Win/.test(navigator.platform);

function Verschluesselung() {
  const { wert, fehler, neu } = useLaden("datenschutz", befehle.datenschutz_stand);
  if (!GIBT_ES && !fehler && !(wert?.aktiv || wert?.angefordert || wert?.fehler)) return null;
  return (
    <Abschnitt
      titel="Verschlüsselung"
      text="Windows kann die Daten von QXV Vemra so verschlüsseln, dass nur dein Benutzerkonto sie liest."
    >
      <Fehlerleiste text={fehler} onErneut={neu} />
      {wert?.fehler && <Leiste art="fehler">{wert.fehler}</Leiste>}
      {wert?.aktiv && <Leiste symbol="shield-check">Die Daten sind verschlüsselt.</Leiste>}
      {wert?.angefordert && <Leiste>Die Verschlüsselung wirkt beim nächsten Start.</Leiste>}
      {wert && GIBT_ES && !wert.aktiv && !wert.angefordert && (
        <div className="qd-knopfreihe">
          <Knopf
            onClick={async () => {
              await versuche(befehle.datenschutz_anfordern);
              neu();
            }}
          >
            Daten verschlüsseln
          </Knopf>
        </div>
      )}
    </Abschnitt>
  );
}

function Protokoll() {
  const { wert, fehler, neu } = useLaden("protokoll", befehle.protokoll_stand);
  const { wert: marke, aendere, gesichert } = useUnfertig("marke", { text: "" });
  const setze = () =>
    versuche(async () => {
      await befehle.protokoll_marke(marke);
      melde("Die Marke steht im Protokoll.");
      gesichert();
      neu();
    });
  return (
    <Abschnitt
      titel="Protokoll"
      text="Hier steht, was lange gedauert hat oder misslungen ist. Texte, Adressen und Schlüssel stehen nicht darin."
    >
      <Fehlerleiste text={fehler} onErneut={neu} />
      {wert && (
        <dl className="qd-angaben">
          <dt>Datei</dt>
          <dd>{wert.pfad || "keine"}</dd>
          <dt>Einträge seit dem Start</dt>
          <dd>{zahl(wert.zeilen)}</dd>
          <dt>Längste Zeit ohne Reaktion</dt>
          <dd>
            {wert.laengsteBlockadeMs
              ? `${(wert.laengsteBlockadeMs / 1000).toLocaleString("de-DE", { maximumFractionDigits: 1 })} Sekunden`
              : "keine"}
          </dd>
        </dl>
      )}
      <form
        className="qd-eingabereihe"
        onSubmit={(e) => {
          e.preventDefault();
          void setze();
        }}
      >
        <Textfeld
          name="Marke"
          placeholder="Was gerade auffällt"
          maxLength={200}
          wert={marke.text}
          onWert={(text) => aendere({ text })}
        />
        <Knopf type="submit">Marke setzen</Knopf>
        <Knopf onClick={() => versuche(befehle.protokoll_zeigen)}>Ordner zeigen</Knopf>
      </form>
    </Abschnitt>
  );
}
