import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { Knopf } from "../../teile/Knopf";
import { meldeFehler } from "../../teile/Meldungen";
import { Leiste } from "../../teile/Zustand";
import { chat, lade } from "./gespraech";

/** Says that the assistant rests because its settings can't be read, and lets it begin with new ones. */
export function Beschaedigt() {
  const neue = useSpeicher(chat, (c) => (c.stand?.einstellungenDefekt ? c.stand.einstellungen : null));
  if (!neue) return null;
  const setzeZurueck = () => befehle.agent_einstellen({ einstellungen: neue }).catch(meldeFehler).then(lade);
  return (
    <Leiste
      art="fehler"
      tat={
        <Knopf klein onClick={setzeZurueck}>
          Zurücksetzen
        </Knopf>
      }
    >
      Die Einstellungen von Vemra sind beschädigt, deshalb kommt keine Antwort mehr. Nach dem Zurücksetzen
      beginnen Stil und Tageslimit neu. Gespräche und Gedächtnis bleiben.
    </Leiste>
  );
}
