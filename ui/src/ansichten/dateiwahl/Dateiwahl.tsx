import { useState } from "react";
import { useLaden } from "../../grund/laden";
import { mehrzahl } from "../../grund/text";
import { Dialog } from "../../teile/Dialog";
import { Textfeld } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { Gerippe } from "../../teile/Zustand";
import type { Dateieintrag } from "../../typenDienste";
import { Ordnerinhalt, type Wahlart } from "./Ordnerinhalt";
import { fuehrtInOrdner, holeOrte, ordner } from "./ordner";
import { Orte } from "./Orte";

export interface Wunsch {
  titel: string;
  /** The verb on the button. */
  ja: string;
  /** One file, some of one folder, or a folder together with a file name in it. */
  art: "datei" | "dateien" | "speichern";
  name: string;
  /** Where to begin; else where the user was last. */
  ordner?: string;
}
export interface Gewaehlt {
  ordner: string;
  pfade: string[];
  name: string;
}

/** The file browser as a dialogue, for files and for places to save in. */
export function Dateiwahl({
  wunsch,
  antworte,
}: {
  wunsch: Wunsch;
  antworte: (wahl: Gewaehlt | null) => void;
}) {
  const [pfad, setPfad] = useState(wunsch.ordner ?? ordner.lies());
  const [gewaehlt, setGewaehlt] = useState<Pick<Dateieintrag, "pfad" | "ordner" | "verweis">[]>([]);
  const [name, setName] = useState(wunsch.name);
  const speichert = wunsch.art === "speichern";
  const mehrere = wunsch.art === "dateien";
  const anfang = useLaden("anfang", async () => {
    const erster = (await holeOrte())[0]?.pfad ?? "/";
    setPfad((schon) => schon ?? erster);
  });

  const gehe = (neuer: string, von: string | null) => {
    setPfad(neuer);
    setGewaehlt(von ? [{ pfad: von, ordner: true, verweis: false }] : []);
  };
  const dateien = gewaehlt.filter((e) => !e.ordner);
  const bereit = pfad !== null && (speichert ? name.trim() !== "" : dateien.length > 0);
  const fertig = () => {
    if (pfad === null) return;
    ordner.setze(pfad);
    antworte({ ordner: pfad, pfade: dateien.map((e) => e.pfad), name: name.trim() });
  };
  const wahl = (e: Dateieintrag, wie: Wahlart) => {
    if (speichert) {
      // The name of a file that is there already, to replace it or to change it a little.
      if (!e.ordner && !e.verweis) setName(e.name);
      setGewaehlt([e]);
      return;
    }
    setGewaehlt((alle) => {
      if (!mehrere || wie === "allein") return [e];
      const andere = alle.filter((a) => a.pfad !== e.pfad);
      if (andere.length < alle.length && wie === "dazu") return andere;
      // Back to the one before: what was left is given up.
      return wie === "weiter" && alle.at(-2)?.pfad === e.pfad ? alle.slice(0, -1) : [...andere, e];
    });
  };
  return (
    <Dialog
      titel={wunsch.titel}
      breite={780}
      onSchliessen={() => antworte(null)}
      onSenden={async () => {
        if (!bereit) return;
        const [erste, ...weitere] = speichert ? [] : dateien;
        if (erste && !weitere.length && (await fuehrtInOrdner(erste))) gehe(erste.pfad, null);
        else fertig();
      }}
      fuss={
        <>
          {mehrere && (
            <span className="qd-dialog-sonst qd-schwach">
              {dateien.length > 1
                ? `${mehrzahl(dateien.length, "Datei", "Dateien")} gewählt`
                : "Mehrere mit gedrückter Strg- oder Umschalttaste"}
            </span>
          )}
          <Knopf onClick={() => antworte(null)}>Abbrechen</Knopf>
          <Knopf type="submit" art="haupt" disabled={!bereit}>
            {wunsch.ja}
          </Knopf>
        </>
      }
    >
      <div className="qd-dateiwahl">
        <Orte pfad={pfad} onPfad={(ort) => gehe(ort, null)} />
        {pfad === null ? (
          anfang.laedt && <Gerippe zeilen={8} />
        ) : (
          <Ordnerinhalt
            pfad={pfad}
            fokus={!speichert}
            mehrere={mehrere}
            onPfad={gehe}
            gewaehlt={gewaehlt.map((e) => e.pfad)}
            onWahl={wahl}
            onDatei={speichert ? undefined : () => bereit && fertig()}
          />
        )}
      </div>
      {speichert && <Textfeld name="Dateiname" wert={name} onWert={setName} data-fokus />}
    </Dialog>
  );
}
