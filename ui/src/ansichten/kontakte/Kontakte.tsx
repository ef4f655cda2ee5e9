import { einmal, useSpeicher } from "../../grund/speicher";
import { useHerrenloseTasten } from "../../grund/tasten";
import { initialen } from "../../grund/text";
import { Knopf } from "../../teile/Knopf";
import { Liste } from "../../teile/Liste";
import { Scheibe } from "../../teile/Scheibe";
import { Gerippe, Leer, NichtsGefunden } from "../../teile/Zustand";
import type { Kontakt } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { schluessel } from "../ablage/aenderungen";
import { useBestand } from "../ablage/useBestand";
import { Bestandssuche } from "../ablage/Bestandssuche";
import { Fachspalte } from "../ablage/Fachspalte";
import { Bestandskopf, Rahmen } from "../ablage/Rahmen";
import { zeilentaten } from "../ablage/zeilentaten";
import { OhnePostfach } from "../start/OhnePostfach";
import { formular, verlasse } from "./formular";
import { Kontaktformular } from "./Kontaktformular";
import { Kontaktkarte } from "./Kontaktkarte";
import {
  adressbuecher,
  anfangsbuchstabe,
  beginneKontakt,
  KONTAKTAKTIONEN,
  kontakte,
  schreibeAn,
} from "./kontakte";
import "./Kontakte.css";

const TATEN = zeilentaten(adressbuecher, KONTAKTAKTIONEN, (k) => k.name || "Kontakt");

export function Kontaktspalte() {
  return <Fachspalte art={adressbuecher} />;
}

export function Kontaktsuche() {
  return <Bestandssuche name="Kontakte suchen" bestand={kontakte} />;
}

export function Kontakte() {
  const { eintraege, stand, fach, gewaehlt } = useBestand(kontakte);
  const schreibt = useSpeicher(formular);
  const ohnePostfach = useSpeicher(postfaecher, (p) => p.konten?.length === 0);
  useHerrenloseTasten(".qd-rahmen-liste .qd-liste");
  const kontakt = kontakte.finde(gewaehlt);

  const waehle = async (k: Kontakt) => {
    if (await verlasse()) kontakte.wahl.setze(schluessel(k));
  };
  if (ohnePostfach) return <OhnePostfach was="Kontakte" symbol="address-book" />;
  return (
    <Rahmen
      name="kontakte"
      breite={[340, 260, 520]}
      offen={Boolean(schreibt ?? kontakt)}
      liste={
        <>
          <Bestandskopf
            bestand={kontakte}
            titel={fach?.name ?? adressbuecher.alle}
            anzahl={eintraege?.length}
          />
          {eintraege ? (
            <Kontaktliste
              eintraege={eintraege}
              gewaehlt={gewaehlt}
              gesucht={stand.treffer !== null}
              onWahl={waehle}
            />
          ) : (
            !stand.fehler && <Gerippe hoch />
          )}
        </>
      }
      detail={
        schreibt ? (
          <Kontaktformular key={schreibt.nummer} formular={schreibt} />
        ) : kontakt ? (
          <Kontaktkarte key={gewaehlt} kontakt={kontakt} />
        ) : (
          <Leer symbol="address-book">Kein Kontakt gewählt.</Leer>
        )
      }
    />
  );
}

/** The first contact under a letter carries it, so that the eye finds its way. */
const ersteJeBuchstabe = einmal((eintraege: readonly Kontakt[]) => {
  const erste = new Set<Kontakt>();
  let vorher = "";
  for (const k of eintraege) {
    const b = anfangsbuchstabe(k);
    if (b !== vorher) erste.add(k);
    vorher = b;
  }
  return erste;
});

function Kontaktliste({
  eintraege,
  gewaehlt,
  gesucht,
  onWahl,
}: {
  eintraege: readonly Kontakt[];
  gewaehlt: string | null;
  gesucht: boolean;
  onWahl: (k: Kontakt) => void;
}) {
  if (!eintraege.length)
    return gesucht ? (
      <NichtsGefunden text={kontakte.suchtext.lies()} />
    ) : (
      <Leer symbol="address-book" tat={<Knopf onClick={beginneKontakt}>Neuer Kontakt</Knopf>}>
        Keine Kontakte.
      </Leer>
    );
  const erste = ersteJeBuchstabe(eintraege);
  return (
    <Liste
      // A search begins at its own top, and after it the chosen contact is in view again.
      key={String(gesucht)}
      {...(!gesucht && { ort: ["kontakte", kontakte.fach.lies()?.id ?? ""] as const })}
      name="Kontakte"
      eintraege={eintraege}
      kennung={schluessel}
      zeilenhoehe={52}
      gewaehlt={gewaehlt}
      onWahl={onWahl}
      onOeffnen={(k) => k.adressen.length > 0 && schreibeAn(k)}
      {...TATEN}
      zeile={(k) => <Zeile k={k} buchstabe={erste.has(k) ? anfangsbuchstabe(k) : ""} />}
    />
  );
}

function Zeile({ k, buchstabe }: { k: Kontakt; buchstabe: string }) {
  const name = k.name || k.firma || k.adressen[0] || k.telefone[0] || "(ohne Namen)";
  const dazu = [k.firma, ...k.adressen, ...k.telefone].find((t) => t && t !== name);
  return (
    <div className="qd-kontakt qd-zeile-trennt">
      <span className="qd-kontakt-buchstabe" aria-hidden="true">
        {buchstabe}
      </span>
      <Scheibe kuerzel={initialen(name)} name={name} />
      <div className="qd-kontakt-text">
        <span className="qd-kontakt-name">{name}</span>
        {dazu && <small>{dazu}</small>}
      </div>
      {k.binIch && <span className="qd-kontakt-marke">Ich</span>}
      {k.anrede && (
        <span
          className={k.anredeGesetzt ? "qd-kontakt-marke" : "qd-kontakt-marke qd-schwach"}
          title={k.anredeGesetzt ? "Anrede" : "Anrede, aus dem Schriftwechsel erschlossen"}
        >
          {k.anrede === "du" ? "du" : "Sie"}
        </span>
      )}
    </div>
  );
}
