import { useEffect, useRef, useState } from "react";
import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { Dialog } from "../../teile/Dialog";
import { verlasseFormular } from "../../teile/formularende";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { setzeKategorien } from "../post/aendern";
import { faerbeKategorie, kategorien, ladeKategorien, vergissKategorie } from "../post/kategorienliste";
import type { Bezug } from "../post/stand";
import "./Kategorien.css";

export function Kategoriemarken({ namen }: { namen: readonly string[] }) {
  const alle = useSpeicher(kategorien);
  return namen.map((name) => (
    <span key={name} className="qd-kategorie" title={name}>
      <i style={{ backgroundColor: alle.find((k) => k.name === name)?.farbe }} />
      <span>{name}</span>
    </span>
  ));
}

/** Chooses the categories of a message; every tick counts at once. */
export function Kategorienwahl({
  bezug,
  namen: anfang,
  onSchliessen,
}: {
  bezug: Bezug;
  namen: string[];
  onSchliessen: () => void;
}) {
  const bekannt = useSpeicher(kategorien);
  const [namen, setNamen] = useState(anfang);
  const [neu, setNeu] = useState("");
  const feld = useRef<HTMLInputElement>(null);
  // Those of a mailbox come with its mail, perhaps since the window was opened.
  useEffect(() => void ladeKategorien(), []);
  const vorige = useRef<Promise<unknown>>(Promise.resolve());
  const setze = (name: string, an: boolean) => {
    const mit = (alle: string[]) => [...alle.filter((n) => n !== name), ...(an ? [name] : [])];
    setNamen(mit);
    vorige.current = vorige.current.then(async () => {
      // The others are as they are by now, perhaps from another device.
      const n = await befehle.message({ id: bezug.id, konto: bezug.konto }).catch(() => null);
      const jetzt = n?.kategorien ?? namen;
      await setzeKategorien(bezug, jetzt, mit(jetzt));
      await ladeKategorien(); // a new one gets its colour from the program
    });
  };
  const nimmNeue = () => {
    const name = neu.trim();
    setNeu("");
    feld.current?.focus(); // for the next one
    if (name && !namen.includes(name)) setze(name, true);
  };
  const fertig = () => {
    nimmNeue();
    onSchliessen();
    return true;
  };
  const verlasse = () =>
    verlasseFormular({
      was: "Neue Kategorie",
      geaendert: neu.trim() !== "",
      speichere: fertig,
      verwirf: onSchliessen,
    });
  const unbekannt = namen
    .filter((n) => !bekannt.some((k) => k.name === n))
    .map((name) => ({ name, farbe: "#9aa3ad", gewaehlt: false }));
  return (
    <Dialog
      titel="Kategorien"
      breite={380}
      onSchliessen={verlasse}
      onSenden={() => (neu.trim() ? nimmNeue() : onSchliessen())}
      fuss={
        <Knopf art="haupt" onClick={fertig}>
          Fertig
        </Knopf>
      }
    >
      <ul className="qd-kategorienwahl">
        {[...bekannt, ...unbekannt].map((k) => (
          <li key={k.name}>
            <label>
              <input
                type="checkbox"
                checked={namen.includes(k.name)}
                onChange={(e) => setze(k.name, e.target.checked)}
              />
              <span>{k.name}</span>
            </label>
            <input
              key={k.farbe}
              type="color"
              aria-label={`Farbe von ${k.name}`}
              title="Farbe"
              defaultValue={k.farbe}
              ref={(farbe) => {
                // React takes each colour under the mouse for a change. This one is chosen.
                const faerbe = () => void faerbeKategorie(k.name, farbe!.value);
                farbe?.addEventListener("change", faerbe);
                return () => farbe?.removeEventListener("change", faerbe);
              }}
            />
            <Symbolknopf symbol="x" titel="Aus der Liste nehmen" onClick={() => vergissKategorie(k.name)} />
          </li>
        ))}
      </ul>
      <div className="qd-kategorie-neu">
        <input
          ref={feld}
          className="qd-eingabe"
          aria-label="Neue Kategorie"
          placeholder="Neue Kategorie"
          value={neu}
          onChange={(e) => setNeu(e.target.value)}
        />
        <Knopf disabled={!neu.trim()} onClick={nimmNeue}>
          <Ikone name="plus" />
          Hinzufügen
        </Knopf>
      </div>
    </Dialog>
  );
}
