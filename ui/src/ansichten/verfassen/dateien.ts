import { useCallback, useEffect, useRef, useState } from "react";
import { alsDatenadresse, nameVon, type Quelle } from "../../teile/schreiben/bilder";
import { warteAuf } from "../../teile/schreiben/unterwegs";
import { Ablehnung } from "../../aufruf";
import { befehle } from "../../befehle";
import { briefbildmarken } from "../../grund/briefbilder";
import { meldeFehler } from "../../teile/Meldungen";
import type { Anlage } from "../../typen";

const HOECHSTENS = 26_214_400;

/** Small enough that no window stands still while one is packed. */
const STUECK = 1 << 20;

/** Hands a file that only the page has to the program, piece by piece. */
async function gibWeiter(datei: File): Promise<Anlage> {
  if (datei.size > HOECHSTENS) {
    const mb = Math.ceil(datei.size / 1024 / 1024);
    throw new Ablehnung(`„${datei.name}“ ist ${mb} MB groß — mehr als 25 MB nimmt kaum ein Server an.`);
  }
  let marke = "";
  for (let ab = 0; ab === 0 || ab < datei.size; ab += STUECK) {
    // A folder looks like a file until it is read.
    const adresse = await alsDatenadresse(datei.slice(ab, ab + STUECK)).catch(() => {
      throw new Ablehnung(`„${datei.name}“ ließ sich nicht lesen.`);
    });
    marke = await befehle.anlage_anfuegen({ marke, daten: adresse.slice(adresse.indexOf(",") + 1) });
  }
  return { marke, name: datei.name, art: datei.type || "application/octet-stream", groesse: datei.size };
}

export interface Annahme {
  /** Names of the files that the program is still taking. */
  kommend: readonly string[];
  /** False when one of them could not be taken. */
  haenge: (quellen: readonly Quelle[]) => Promise<boolean>;
}

/** Takes files into a letter. `anfang` are paths that it begins with. */
export function useAnnahme(anfang: readonly string[], dazu: (anlage: Anlage) => void): Annahme {
  const [kommend, setKommend] = useState<readonly Quelle[]>([]);
  const nimm = useCallback(
    async (quellen: readonly Quelle[]) => {
      let alle = true;
      setKommend((alt) => [...alt, ...quellen]);
      for (const quelle of quellen) {
        try {
          dazu(
            await (typeof quelle === "string"
              ? befehle.anlage_von_platte({ pfad: quelle })
              : gibWeiter(quelle)),
          );
        } catch (e) {
          meldeFehler(e);
          alle = false;
        }
        setKommend((alt) => alt.toSpliced(alt.indexOf(quelle), 1));
      }
      return alle;
    },
    [dazu],
  );
  const haenge = useCallback(
    (quellen: readonly Quelle[]) => {
      const alle = nimm(quellen);
      warteAuf(alle);
      return alle;
    },
    [nimm],
  );
  const begonnen = useRef(false);
  useEffect(() => {
    if (!begonnen.current && anfang.length) void haenge(anfang);
    begonnen.current = true;
  }, [anfang, haenge]);
  return { kommend: kommend.map(nameVon), haenge };
}

/** Nobody needs these files any more, and the pictures in `html`. What is missed here the program clears one day. */
export function gibFrei(anlagen: readonly Anlage[] = [], html = ""): void {
  for (const marke of [...anlagen.map((a) => a.marke), ...briefbildmarken(html)])
    void befehle.anlage_freigeben({ marke }).catch(() => undefined);
}
