import type { Grenzen } from "../../../programm";
import { useRef, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useUnfertig } from "../../grund/getipptes";
import { Schalter, Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { Mailrahmen } from "../../teile/Mailrahmen";
import { melde } from "../../teile/Meldungen";
import { alsBild, istBild, lade } from "../../teile/schreiben/bilder";
import { Gerippe, Leiste } from "../../teile/Zustand";
import type { Nummernart, Signaturangaben } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { Abschnitt } from "../../teile/Abschnitt";
import { baueSignatur } from "./signaturbau";

type Textschluessel = {
  [K in keyof Signaturangaben]: Signaturangaben[K] extends string ? K : never;
}[keyof Signaturangaben];

const PERSON: readonly (readonly [Textschluessel, string])[] = [
  ["name", "Name"],
  ["rolle", "Rolle"],
  ["firma", "Firma"],
  ["email", "E-Mail"],
  ["telefon", "Telefon"],
  ["mobil", "Mobil"],
  ["strasse", "Straße"],
  ["plz", "PLZ"],
  ["ort", "Ort"],
  ["webseite", "Webseite"],
];

const PFLICHT: readonly (readonly [Textschluessel, string])[] = [
  ["sitz", "Sitz"],
  ["gericht", "Registergericht"],
  ["hrnummer", "Registernummer"],
  ["geschaeftsfuehrer", "Geschäftsführung"],
  ["aufsichtsrat", "Aufsichtsrat"],
  ["ustid", "USt-IdNr."],
];

const LOGO_HOECHSTENS: Grenzen["signaturlogo"] = 300_000;
const LOGOHOEHE = 60;

/** Who has said nothing yet finds what the program knows already. */
async function vorbelegt(a: Signaturangaben): Promise<Signaturangaben> {
  if (PERSON.some(([feld]) => a[feld])) return a;
  const { konten, aktuell } = postfaecher.lies();
  if (!aktuell) return a;
  const konto = konten?.find((k) => k.adresse === aktuell);
  const ich = await befehle.kontakt_zu_adresse({ adresse: aktuell, konto: aktuell }).catch(() => null);
  const nummer = (art: Nummernart) => ich?.telefone[ich.telefonarten.indexOf(art)] ?? "";
  return {
    ...a,
    name: ich?.name || (konto?.name !== aktuell && konto?.name) || "",
    firma: ich?.firma ?? "",
    email: aktuell,
    telefon: nummer("geschaeftlich"),
    mobil: nummer("mobil"),
  };
}

/** Scales a logo until it is small enough to go with every mail. */
async function alsLogo(datei: File): Promise<string> {
  let logo = "";
  for (const breite of [600, 400, 260, 160]) {
    logo = await alsBild(datei, breite);
    if (logo.length <= LOGO_HOECHSTENS) break;
  }
  return logo;
}

export function Signaturbaukasten({
  onUebernehmen,
}: {
  onUebernehmen: (html: string, name: string) => void;
}) {
  const { wert, fehler } = useLaden("angaben", async () => vorbelegt(await befehle.signatur_angaben()));
  const [gespeichert, setGespeichert] = useState<Signaturangaben | null>(null);
  return (
    <Abschnitt titel="Signatur aus Angaben bauen">
      {fehler && <Leiste art="fehler">{fehler}</Leiste>}
      {!wert && !fehler && <Gerippe zeilen={4} />}
      {wert && (
        <Formular alt={gespeichert ?? wert} onGespeichert={setGespeichert} onUebernehmen={onUebernehmen} />
      )}
    </Abschnitt>
  );
}

function Formular({
  alt,
  onGespeichert,
  onUebernehmen,
}: {
  alt: Signaturangaben;
  onGespeichert: (neu: Signaturangaben) => void;
  onUebernehmen: (html: string, name: string) => void;
}) {
  const { wert: a, aendere, gesichert } = useUnfertig("signaturangaben", alt);
  const [fehler, setFehler] = useState<string | null>(null);
  const logowahl = useRef<HTMLInputElement>(null);
  const felder = (liste: typeof PERSON) =>
    liste.map(([schluessel, name]) => (
      <Textfeld
        key={schluessel}
        name={name}
        wert={a[schluessel]}
        onWert={(w) => aendere({ [schluessel]: w })}
      />
    ));
  const html = baueSignatur(a);

  const setzeLogo = async (datei: File | undefined) => {
    if (!datei || !istBild(datei)) return;
    try {
      const logo = await alsLogo(datei);
      const bild = await lade(logo);
      aendere({
        logo,
        logoBreiteNatur: bild.naturalWidth,
        logoHoeheNatur: bild.naturalHeight,
        logoHoehe: a.logoHoehe || Math.min(LOGOHOEHE, bild.naturalHeight),
      });
    } catch {
      setFehler(`„${datei.name}“ ist kein lesbares Bild.`);
    }
  };
  const speichere = async (): Promise<boolean> => {
    setFehler(null);
    try {
      await befehle.signatur_angaben_setzen({ angaben: a });
      onGespeichert(a);
      gesichert();
      return true;
    } catch (e) {
      setFehler(fehlertext(e));
      return false;
    }
  };
  return (
    <>
      <div className="qd-felderraster">{felder(PERSON)}</div>
      <Schalter an={a.pflicht} onAn={(pflicht) => aendere({ pflicht })}>
        Mit Pflichtangaben der Firma
      </Schalter>
      {a.pflicht && <div className="qd-felderraster">{felder(PFLICHT)}</div>}
      <div className="qd-eingabereihe qd-signaturschmuck">
        <label>
          Farbe
          <input
            type="color"
            value={a.farbe || "#33353b"}
            onChange={(e) => aendere({ farbe: e.target.value })}
          />
        </label>
        {a.farbe && (
          <Knopf klein art="leise" onClick={() => aendere({ farbe: "" })}>
            Ohne Farbe
          </Knopf>
        )}
        <Knopf klein symbol="image" onClick={() => logowahl.current?.click()}>
          {a.logo ? "Anderes Logo …" : "Logo …"}
        </Knopf>
        {a.logo && (
          <>
            <label>
              Höhe
              <input
                type="range"
                min={20}
                max={Math.max(20, Math.min(160, a.logoHoeheNatur))}
                value={a.logoHoehe}
                onChange={(e) => aendere({ logoHoehe: Number(e.target.value) })}
              />
            </label>
            <Knopf
              klein
              art="leise"
              onClick={() => aendere({ logo: "", logoBreiteNatur: 0, logoHoeheNatur: 0 })}
            >
              Ohne Logo
            </Knopf>
          </>
        )}
        <input
          ref={logowahl}
          type="file"
          accept="image/png,image/jpeg,image/gif,image/webp,image/bmp"
          hidden
          onChange={(e) => {
            void setzeLogo(e.target.files?.[0]);
            e.target.value = "";
          }}
        />
      </div>
      {(a.name || a.firma) && (
        <div className="qd-signaturvorschau" aria-label="Vorschau">
          <Mailrahmen html={html} />
        </div>
      )}
      {fehler && <p className="qd-fehlertext">{fehler}</p>}
      <div className="qd-knopfreihe">
        <Knopf
          disabled={!a.name && !a.firma}
          onClick={async () => {
            if (await speichere()) onUebernehmen(html, a.firma || a.name);
          }}
        >
          Als Signatur übernehmen
        </Knopf>
        <Knopf
          art="leise"
          onClick={async () => (await speichere()) && melde("Die Angaben sind gespeichert.")}
        >
          Angaben speichern
        </Knopf>
      </div>
    </>
  );
}
