import { useState } from "react";
import { befehle } from "../../befehle";
import type { Aktionen } from "../../teile/aktionen";
import { verfasse } from "../../teile/fenster";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { useHerrenloseTasten } from "../../grund/tasten";
import { zeigeMenue } from "../../teile/Menue";
import { meldeFehler } from "../../teile/Meldungen";
import { Gerippe } from "../../teile/Zustand";
import type { Dateieintrag } from "../../typenDienste";
import { zeigeDatei } from "../betrachter/betrachter";
import { bearbeitbar, bearbeite, dateimenue } from "../bearbeiten/bearbeiten";
import { NeuesDokument, Unabgelegte } from "../bearbeiten/Unabgelegte";
import { Ordnerinhalt } from "../dateiwahl/Ordnerinhalt";
import { fuehrtInOrdner, holeOrte, ordner } from "../dateiwahl/ordner";
import { Orte } from "../dateiwahl/Orte";

async function zeigeImSystem(pfad: string): Promise<void> {
  try {
    await befehle.ordner_zeigen({ pfad });
  } catch (e) {
    meldeFehler(e);
  }
}

const AKTIONEN: Aktionen<Dateieintrag> = [
  {
    name: "oeffnen",
    text: "Öffnen",
    symbol: "folder-open",
    taste: "Eingabe",
    tu: async (e) => (e.ordner || (await fuehrtInOrdner(e)) ? ordner.setze(e.pfad) : zeigeDatei(e.pfad)),
  },
  {
    name: "bearbeiten",
    text: "Bearbeiten",
    symbol: "pencil-simple",
    geht: (e) => !e.ordner && bearbeitbar(e.name),
    tu: (e) => bearbeite(() => befehle.bearbeitung_datei({ pfad: e.pfad })),
  },
  {
    name: "anhaengen",
    text: "An neue Nachricht anhängen",
    symbol: "paperclip",
    geht: (e) => !e.ordner,
    tu: (e) => verfasse({ dateien: [e.pfad] }),
  },
  {
    name: "zeigen",
    text: "Ordner zeigen",
    symbol: "arrow-square-out",
    tu: (e) => zeigeImSystem(e.ordner ? e.pfad : ordner.lies()!),
  },
];

/** The side bar of the file browser. */
export function Dateiorte() {
  const pfad = useSpeicher(ordner);
  return <Orte pfad={pfad} onPfad={ordner.setze} />;
}

/** The file browser. */
export function Dateien() {
  const pfad = useSpeicher(ordner);
  useHerrenloseTasten(".qd-dateiansicht .qd-liste");
  const [gewaehlt, setGewaehlt] = useState<string[]>([]);
  // Nothing was looked at before: the first place is as good as any.
  const anfang = useLaden(pfad === null ? "anfang" : "", async () => {
    if (ordner.lies() === null) ordner.setze((await holeOrte())[0]?.pfad ?? "/");
  });
  if (pfad === null) return anfang.laedt ? <Gerippe zeilen={8} /> : null;
  return (
    <div className="qd-dateiansicht">
      <Unabgelegte />
      <Ordnerinhalt
        pfad={pfad}
        kopf={<NeuesDokument />}
        onPfad={(neuer, von) => {
          ordner.setze(neuer);
          setGewaehlt(von ? [von] : []);
        }}
        gewaehlt={gewaehlt}
        onWahl={(e) => setGewaehlt([e.pfad])}
        onDatei={(e) => zeigeDatei(e.pfad)}
        onMenue={(ereignis, e) => zeigeMenue(ereignis, dateimenue(AKTIONEN, e))}
      />
    </div>
  );
}
