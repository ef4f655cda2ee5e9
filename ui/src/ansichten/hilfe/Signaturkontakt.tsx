import { useState } from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { alsSaetze } from "../../grund/text";
import { Antwortknopf } from "../../teile/Antwortknopf";
import { meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe } from "../../teile/Zustand";
import { eigenesKonto, kenneKonten } from "../../zustand/postfach";
import type { Signaturkontakt as Kontakt } from "../../typenDienste";

const NAMEN: Record<string, string> = {
  name: "Name",
  firma: "Firma",
  rolle: "Funktion",
  telefon: "Telefon",
  mobil: "Mobil",
  fax: "Fax",
  email: "E-Mail",
  absender: "Absender",
  strasse: "Straße",
  plz: "PLZ",
  ort: "Ort",
  land: "Land",
  webseite: "Webseite",
};

const LAGE = { neu: "neu", vorhanden: "vorhanden", kein: "Adressbuch hat dafür kein Feld" } as const;

/** The sender's particulars beside what the user's own address book knows already. */
export function Signaturkontakt({ id, konto, kontakt }: { id: string; konto: string; kontakt: Kontakt }) {
  const [fertig, setFertig] = useState<string | null>(null);
  const abgleich = useLaden(id, async () => {
    await kenneKonten();
    return befehle.signaturkontakt_abgleich({ id, kontakt, konto: eigenesKonto(konto) });
  });
  if (!Object.keys(kontakt).length) return <p>Unter dieser Nachricht steht keine Signatur.</p>;
  if (abgleich.fehler) return <Fehlerleiste text={abgleich.fehler} onErneut={abgleich.neu} />;
  if (!abgleich.wert) return <Gerippe zeilen={3} />;
  const { felder } = abgleich.wert;
  const uebernimm = async () => {
    try {
      const e = await befehle.signaturkontakt_uebernehmen({
        id,
        kontakt,
        ordner: null,
        konto: eigenesKonto(konto),
      });
      setFertig(
        (e.angelegt ? "Neuer Kontakt angelegt." : "Kontakt ergänzt.") +
          (e.ergaenzt.length ? ` Übernommen: ${alsSaetze(e.ergaenzt)}` : "") +
          (e.uebergangen.length ? ` Unverändert: ${alsSaetze(e.uebergangen)}` : ""),
      );
      abgleich.neu();
    } catch (e) {
      meldeFehler(e);
    }
  };
  return (
    <>
      <dl className="qd-signaturkontakt">
        {felder.map((f) => (
          <div key={f.schluessel}>
            <dt>{NAMEN[f.schluessel] ?? f.schluessel}</dt>
            <dd>
              {f.wert}
              <small>
                {f.lage === "vorhanden" && f.vorhanden && f.vorhanden !== f.wert
                  ? `im Adressbuch: ${f.vorhanden}`
                  : LAGE[f.lage]}
              </small>
            </dd>
          </div>
        ))}
      </dl>
      {fertig ? (
        <p role="status">{fertig}</p>
      ) : (
        <Antwortknopf disabled={!felder.some((f) => f.lage === "neu")} onClick={uebernimm}>
          Übernehmen
        </Antwortknopf>
      )}
    </>
  );
}
