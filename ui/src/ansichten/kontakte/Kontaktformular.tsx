import { nicht } from "../../aufruf";
import { useSpeicher } from "../../grund/speicher";
import { Auswahl, Textfeld } from "../../teile/Feld";
import { beiEsc } from "../../teile/formularende";
import { Knopf, useArbeit } from "../../teile/Knopf";
import { useFehlschlag } from "../../teile/fehlschlag";
import { melde } from "../../teile/Meldungen";
import { SICHERTASTEN } from "../../teile/sichertasten";
import { Leiste } from "../../teile/Zustand";
import { postfaecher } from "../../zustand/postfach";
import { faecherMitRest } from "../ablage/fach";
import {
  formular,
  HOECHSTENS,
  mitZiel,
  NUMMERNARTEN,
  speichere,
  verlasse,
  type Formular,
  type Kontaktangaben,
} from "./formular";
import { kontakte, zeigeKontakt } from "./kontakte";

const ORTE = [
  ["geschaeftlich", "Geschäftlich"],
  ["privat", "Privat"],
  ["sonstige", "Sonstige"],
] as const;

const ANSCHRIFT = [
  ["strasse", "Straße und Hausnummer"],
  ["plz", "Postleitzahl"],
  ["ort", "Ort"],
  ["region", "Region"],
  ["land", "Land"],
] as const;

export function Kontaktformular({ formular: stand }: { formular: Formular }) {
  // Accounts come and go while it is written.
  useSpeicher(postfaecher);
  const f = mitZiel(stand);
  const { fehler, beginnt, scheitert } = useFehlschlag();
  const [arbeitet, arbeite] = useArbeit();
  const { angaben } = f;
  const aendere = (neu: Partial<Kontaktangaben>) =>
    formular.setze((alt) => alt && { ...alt, angaben: { ...alt.angaben, ...neu } });
  const sichere = async () => {
    const gewaehlt = kontakte.wahl.lies();
    beginnt();
    try {
      const { konto, id } = await speichere(f);
      if (stand.konto && konto !== stand.konto)
        melde(`${stand.konto} ist hier nicht mehr verbunden. Der Kontakt steht im Adressbuch von ${konto}.`);
      await kontakte.lade();
      // The user has gone on meanwhile.
      if (!f.kontakt && !formular.lies() && kontakte.wahl.lies() === gewaehlt) zeigeKontakt(konto, id);
    } catch (e) {
      scheitert(e, `„${angaben.name.trim()}“ ist ${nicht(e)} gespeichert.`);
    }
  };
  return (
    <form
      className="qd-kontaktformular"
      aria-label={f.kontakt ? "Kontakt bearbeiten" : "Neuer Kontakt"}
      onSubmit={(e) => {
        e.preventDefault();
        arbeite(sichere);
      }}
      {...SICHERTASTEN}
      onKeyDown={beiEsc(verlasse)}
    >
      <div className="qd-rahmen-leiste">
        <h2>{f.kontakt ? "Kontakt bearbeiten" : "Neuer Kontakt"}</h2>
        <span className="qd-luecke" />
        <Knopf klein onClick={verlasse}>
          Abbrechen
        </Knopf>
        <Knopf klein art="haupt" type="submit" beschaeftigt={arbeitet}>
          Speichern
        </Knopf>
      </div>
      {stand.kontakt && !f.kontakt && (
        <Leiste art="warnung">
          {stand.konto} ist hier nicht mehr verbunden. „Speichern“ legt ihn neu an.
        </Leiste>
      )}
      {fehler && <Leiste art="fehler">{fehler}</Leiste>}
      <div className="qd-kontaktfelder">
        <Textfeld name="Name" autoFocus wert={angaben.name} onWert={(name) => aendere({ name })} />
        <Textfeld name="Firma" wert={angaben.firma} onWert={(firma) => aendere({ firma })} />
        <Mehrere
          name="E-Mail"
          type="email"
          werte={angaben.adressen}
          onWerte={(adressen) => aendere({ adressen })}
        />
        <fieldset className="qd-nummernfelder">
          <legend>Telefon</legend>
          {angaben.telefone.map(({ art, nummer }, i) => (
            <label key={i}>
              <span>{NUMMERNARTEN.find(([a]) => a === art)![1]}</span>
              <input
                type="tel"
                className="qd-eingabe"
                value={nummer}
                onChange={(e) =>
                  aendere({ telefone: angaben.telefone.with(i, { art, nummer: e.target.value }) })
                }
              />
            </label>
          ))}
        </fieldset>
        <div className="qd-anschriftfelder">
          <Auswahl
            name="Anschrift"
            wahl={ORTE}
            wert={angaben.anschrift.art}
            onWert={(art) => aendere({ anschrift: { ...angaben.anschrift, art } })}
          />
          {ANSCHRIFT.map(([feld, name]) => (
            <Textfeld
              key={feld}
              name={name}
              wert={angaben.anschrift[feld]}
              onWert={(wert) => aendere({ anschrift: { ...angaben.anschrift, [feld]: wert } })}
            />
          ))}
        </div>
        {!f.kontakt && <Buchwahl f={f} />}
      </div>
    </form>
  );
}

/**
 * Up to three values, with an empty field for the next one. That comes while the one before it is being typed, and Tab
 * leads where it would have led without: with the arrow key, one goes on to it.
 */
function Mehrere({
  name,
  type,
  werte,
  onWerte,
}: {
  name: string;
  type: string;
  werte: readonly string[];
  onWerte: (werte: string[]) => void;
}) {
  const felder = werte.at(-1) === "" || werte.length >= HOECHSTENS ? werte : [...werte, ""];
  return (
    <fieldset>
      <legend>{name}</legend>
      {felder.map((wert, i) => (
        <input
          key={i}
          type={type}
          className="qd-eingabe"
          aria-label={`${name} ${i + 1}`}
          placeholder={i && !wert ? "Weitere (Pfeil ab)" : undefined}
          tabIndex={i && !wert ? -1 : undefined}
          value={wert}
          onKeyDown={(e) => {
            if (e.key !== "ArrowDown" && e.key !== "ArrowUp") return;
            const { previousElementSibling: davor, nextElementSibling: danach } = e.currentTarget;
            const ziel = e.key === "ArrowDown" ? danach : davor;
            if (!(ziel instanceof HTMLInputElement)) return;
            e.preventDefault();
            ziel.focus();
          }}
          onChange={(e) => onWerte(felder.with(i, e.target.value))}
        />
      ))}
    </fieldset>
  );
}

/** The address book of a new contact, of any account. */
function Buchwahl({ f }: { f: Formular }) {
  const je = useSpeicher(kontakte.stand, (s) => s.je);
  const mehrere = useSpeicher(postfaecher, (p) => (p.konten?.length ?? 0) > 1);
  // Microsoft 365 names no default address book as long as it is empty.
  const buecher = Object.entries(je ?? {}).flatMap(([konto, k]) => faecherMitRest(konto, k, true));
  if (buecher.length < 2) return null;
  const hier = buecher.findIndex(
    (b) => b.konto === f.konto && (f.ordner ? b.id === f.ordner : b.standard || !b.id),
  );
  return (
    <Auswahl
      name="Adressbuch"
      wahl={buecher.map((b, i) => [i, mehrere ? `${b.name} — ${b.konto}` : b.name] as const)}
      wert={hier}
      onWert={(i) =>
        formular.setze(
          (alt) => alt && { ...alt, kontakt: null, konto: buecher[i]!.konto, ordner: buecher[i]!.id },
        )
      }
    />
  );
}
