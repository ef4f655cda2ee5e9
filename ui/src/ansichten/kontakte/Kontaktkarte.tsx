import type { ReactNode } from "react";
import { befehle } from "../../befehle";
import { oeffneLink } from "../../teile/fenster";
import { useLaden } from "../../grund/laden";
import { initialen, klassen } from "../../grund/text";
import { Aktionsknopf } from "../../teile/Aktionsknopf";
import { Schalter } from "../../teile/Feld";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { kopiere } from "../../teile/kopieren";
import { Scheibe } from "../../teile/Scheibe";
import type { Anschrift, Kontakt } from "../../typen";
import { ablagemenue } from "../ablage/faecher";
import { Zurueck } from "../ablage/Rahmen";
import { NUMMERNARTEN } from "./formular";
import { adressbuecher, KONTAKTAKTIONEN, kontakte, schreibeAn, setzeAnrede, setzeBinIch } from "./kontakte";

const ARTEN = { privat: "Privat", geschaeftlich: "Geschäftlich", sonstige: "Anschrift" };

function nummernname(k: Kontakt, i: number): string {
  return NUMMERNARTEN.find(([art]) => art === (k.telefonarten[i] ?? ""))![1];
}

/** As it stands on an envelope. */
function anschriftzeilen({ strasse, plz, ort, region, land }: Anschrift): string {
  return [strasse, [plz, ort].filter(Boolean).join(" "), region, land].filter((z) => z.trim()).join("\n");
}

export function Kontaktkarte({ kontakt: k }: { kontakt: Kontakt }) {
  const waehlt = useLaden("telefon_waehlt", befehle.telefon_waehlt).wert ?? false;
  const name = k.name || k.firma || k.adressen[0] || k.telefone[0] || "(ohne Namen)";
  const ordner = ablagemenue(adressbuecher, k);
  return (
    <>
      <div className="qd-rahmen-leiste">
        <Zurueck onZurueck={() => kontakte.wahl.setze(null)} />
        <Aktionsknopf aktionen={KONTAKTAKTIONEN} name="schreiben" t={k} mitText />
        <Aktionsknopf aktionen={KONTAKTAKTIONEN} name="bearbeiten" t={k} mitText />
        <span className="qd-luecke" />
        {ordner.length > 0 && (
          <Symbolknopf symbol="folder-simple" titel="Verschieben" onClick={(e) => zeigeMenue(e, ordner)} />
        )}
        <Aktionsknopf aktionen={KONTAKTAKTIONEN} name="entfernen" t={k} />
      </div>
      <article className="qd-karte" aria-label={name}>
        <header>
          <Scheibe kuerzel={initialen(name)} name={name} gross />
          <div>
            <h2>{name}</h2>
            {k.name && k.firma && <p>{k.firma}</p>}
          </div>
        </header>
        <dl>
          {k.adressen.map((a, i) => (
            <Angabe
              key={a}
              name={i ? "" : "E-Mail"}
              titel={`Nachricht an ${a}`}
              onKlick={() => schreibeAn(k, a)}
              zweite={
                <Symbolknopf
                  symbol="copy"
                  titel="Adresse kopieren"
                  onClick={() => kopiere(a, "Adresse kopiert.")}
                />
              }
            >
              {a}
            </Angabe>
          ))}
          {k.telefone.map((t, i) => (
            <Angabe
              key={t}
              name={nummernname(k, i)}
              titel={waehlt ? `${t} anrufen` : `${t} kopieren`}
              onKlick={() =>
                waehlt ? oeffneLink(`tel:${t.replace(/\s/g, "")}`) : kopiere(t, "Nummer kopiert.")
              }
              zweite={<Ikone name={waehlt ? "phone" : "copy"} />}
            >
              {t}
            </Angabe>
          ))}
          {k.anschrift && (
            <Angabe
              name={ARTEN[k.anschrift.art]}
              titel="Anschrift kopieren"
              onKlick={() => kopiere([name, anschriftzeilen(k.anschrift!)].join("\n"), "Anschrift kopiert.")}
              zweite={<Ikone name="copy" />}
            >
              {anschriftzeilen(k.anschrift)}
            </Angabe>
          )}
          {k.adressen.length > 0 && (
            <>
              <dt>Anrede</dt>
              <dd>
                <Anredewahl k={k} />
              </dd>
            </>
          )}
        </dl>
        {k.adressen.length > 0 && (
          <Schalter
            an={k.binIch}
            onAn={(an) => void setzeBinIch(k, an)}
            hinweis="Diese Adressen gelten überall als deine eigenen."
          >
            Das bin ich
          </Schalter>
        )}
      </article>
    </>
  );
}

/** One fact, with what a click on it does. */
function Angabe({
  name,
  titel,
  onKlick,
  zweite,
  children,
}: {
  name: string;
  titel: string;
  onKlick: () => unknown;
  zweite: ReactNode;
  children: string;
}) {
  return (
    <>
      <dt>{name}</dt>
      <dd className="qd-karte-angabe">
        <button type="button" title={titel} onClick={onKlick}>
          {children}
        </button>
        {zweite}
      </dd>
    </>
  );
}

function Anredewahl({ k }: { k: Kontakt }) {
  return (
    <div className="qd-anrede" role="group" aria-label="Anrede">
      {(["du", "sie"] as const).map((wort) => (
        <button
          key={wort}
          type="button"
          aria-pressed={k.anrede === wort}
          className={klassen(k.anrede === wort && "qd-an")}
          onClick={() => void setzeAnrede(k, wort)}
        >
          {wort === "du" ? "du" : "Sie"}
        </button>
      ))}
      {k.anrede && (
        <Knopf klein art="leise" onClick={() => setzeAnrede(k, null)}>
          Vergessen
        </Knopf>
      )}
      {k.anrede && !k.anredeGesetzt && <small>aus dem Schriftwechsel erschlossen</small>}
    </div>
  );
}
