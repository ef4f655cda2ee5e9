import { useEffect } from "react";
import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { useHerrenloseTasten } from "../../grund/tasten";
import { mitDenTasten } from "../../teile/fenster";
import { ladeOrdner } from "../../zustand/postfach";
import { beiAenderung, starteStandtakt } from "../../zustand/takte";
import { Editorort } from "../kalender/Editorort";
import { starteGastgeber } from "../plugins/gastgeber";
import { Zustimmungen } from "../plugins/Zustimmung";
import { setzeGelesen, wennEineGeht } from "../post/aendern";
import { detail, ladeDetailNach, oeffneDetail } from "../post/detail";
import { ladeKategorien } from "../post/kategorienliste";
import { Lesebereich } from "./Lesebereich";
import { Nachrichtdialoge } from "./Nachrichtdialoge";

/** One message in a window of its own. */
export function Nachrichtenfenster() {
  const betreff = useSpeicher(detail, (d) => d.wert?.subject);
  useEffect(() => {
    const abfrage = new URLSearchParams(location.search);
    const id = abfrage.get("id") ?? "";
    void beginne(id, abfrage.get("konto")).finally(() => befehle.tasten_nehmen());
    void ladeKategorien();
    const ende = [
      starteStandtakt(),
      // No list beside it tells what has become of the message.
      beiAenderung(() => void ladeDetailNach(undefined, true)),
      wennEineGeht(schliesse),
      starteGastgeber(),
    ];
    return () => ende.forEach((e) => e());
  }, []);
  useEffect(() => {
    if (betreff) document.title = betreff;
  }, [betreff]);
  useHerrenloseTasten(".qd-lesen");
  return (
    <div className="qd-nachrichtenfenster" onKeyDown={(e) => e.key === "Escape" && schliesse()}>
      <Lesebereich />
      <Nachrichtdialoge />
      <Editorort />
      <Zustimmungen />
    </div>
  );
}

const schliesse = () => void mitDenTasten(befehle.fenster_schliessen);

async function beginne(id: string, konto: string | null): Promise<void> {
  const bekannt = konto ?? (await befehle.konto_aktuell().catch(() => null)) ?? "";
  void ladeOrdner(bekannt);
  await oeffneDetail(id, bekannt, (heute) => void setzeGelesen({ id: heute, konto: bekannt }, true));
}
