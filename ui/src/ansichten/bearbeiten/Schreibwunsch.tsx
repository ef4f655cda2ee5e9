import type { Grenzen } from "../../../programm";
import { useState } from "react";
import { Textblock } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { Modelltext } from "../../teile/modell/Modelltext";
import { Fragestand, useFrage } from "../../teile/modell/useFrage";

const VORLAGE_HOECHSTENS: Grenzen["schreibvorlage"] = 20_000;

/** Beside the editor: the language model writes what the user asks for, and the user takes it over. */
export function Schreibwunsch({ konto, ueberarbeitet }: { konto: string | null; ueberarbeitet: boolean }) {
  const [anweisung, setAnweisung] = useState("");
  const [vorlage, setVorlage] = useState("");
  const frage = useFrage<{ text: string; ungedeckteZahlen: string[] }>();
  const laenge = [...vorlage].length;
  const zuLang = laenge > VORLAGE_HOECHSTENS;
  const schreibe = () =>
    frage.stelle("Der Text wird geschrieben", (ki) =>
      ki.schreibwunsch({ anweisung, vorlage: vorlage.trim() ? vorlage : null, konto }),
    );
  return (
    <aside className="qd-schreibwunsch" aria-label="Schreiben lassen">
      <Textblock
        name="Was soll entstehen?"
        hinweis="Fehlende Angaben bleiben als Lücke stehen, etwa [Datum]."
        rows={4}
        autoFocus
        wert={anweisung}
        onWert={setAnweisung}
      />
      {ueberarbeitet && (
        <Textblock
          name="Abschnitt, der überarbeitet werden soll"
          hinweis="Aus dem Dokument kopieren; leer lassen für einen neuen Text."
          fehler={zuLang ? `Höchstens 20.000 Zeichen; hier sind es ${laenge.toLocaleString("de-DE")}.` : null}
          rows={6}
          wert={vorlage}
          onWert={setVorlage}
        />
      )}
      <Knopf art="haupt" disabled={!anweisung.trim() || zuLang || Boolean(frage.wartet)} onClick={schreibe}>
        Schreiben
      </Knopf>
      <Fragestand frage={frage} />
      {frage.wert && <Modelltext text={frage.wert.text} pruefen={frage.wert.ungedeckteZahlen} />}
    </aside>
  );
}
