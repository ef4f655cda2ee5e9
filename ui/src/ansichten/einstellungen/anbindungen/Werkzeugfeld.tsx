import { useState } from "react";
import { Auswahl, Schalter, Textblock, Textfeld } from "../../../teile/Feld";
import { Jsonfeld } from "../../../teile/Jsonfeld";
import { Knopf } from "../../../teile/Knopf";
import type { Anbindungswerkzeug, Quellen, Verbindung } from "../../../typenDienste";
import { alsZeilen, ausZeilen, schemaAus } from "./verbindung";

const WIRKUNG = [
  ["lesen", "liest nur"],
  ["schreiben", "ändert, fragt vorher"],
] as const;
const METHODEN = (["GET", "POST", "PUT", "PATCH", "DELETE"] as const).map((m) => [m, m] as const);
const QUELLEN: [keyof Quellen, string][] = [
  ["liste", "Liste der Quellen"],
  ["text", "Text"],
  ["titel", "Titel"],
  ["url", "Adresse"],
  ["kennung", "Kennung"],
  ["stelle", "Stelle"],
  ["aktualisiert", "Stand"],
];
const NUR_TEXT: Quellen = {
  liste: "",
  text: "/text",
  titel: "",
  url: "",
  kennung: "",
  stelle: "",
  aktualisiert: "",
};

interface WerkzeugfeldEigenschaften {
  w: Anbindungswerkzeug;
  protokoll: Verbindung["protokoll"];
  /** The server describes this tool differently than when it was saved. */
  geaendert: boolean;
  onAendern: (neu: Partial<Anbindungswerkzeug>) => void;
  onEntfernen: () => void;
  onProbe?: () => void;
}

/** One tool of a connection: what it does is always there, the rest opens. */
export function Werkzeugfeld(p: WerkzeugfeldEigenschaften) {
  const { w, onAendern } = p;
  const [offen, setOffen] = useState(!w.beschreibung);
  return (
    <div className="qd-werkzeug">
      <div className="qd-werkzeug-kopf">
        <Schalter
          an={w.aktiv}
          onAn={(aktiv) => onAendern({ aktiv })}
          hinweis={w.remoteName && w.beschreibung}
        >
          {w.remoteName || w.beschreibung || "Neues Werkzeug"}
          {p.geaendert && <span className="qd-etikett">geändert</span>}
        </Schalter>
        <Auswahl
          name="Wirkung"
          wert={w.wirkung}
          wahl={WIRKUNG}
          onWert={(wirkung) => onAendern({ wirkung })}
        />
        {p.onProbe && (
          <Knopf klein onClick={p.onProbe}>
            Probe …
          </Knopf>
        )}
      </div>
      <details open={offen} onToggle={(e) => setOffen(e.currentTarget.open)}>
        <summary>Einzelheiten</summary>
        {p.protokoll === "rest" && <Restangaben w={w} onAendern={onAendern} />}
        <Textfeld
          name="Ergebnis-Pfad"
          hinweis="Welcher Teil der Antwort das Ergebnis ist, z. B. /data. Leer: die ganze Antwort."
          wert={w.ergebnisPfad}
          onWert={(ergebnisPfad) => onAendern({ ergebnisPfad })}
        />
        <Schalter
          an={w.quellen !== null}
          onAn={(an) => onAendern({ quellen: an ? NUR_TEXT : null })}
          hinweis="JSON-Pointer wie /titel; sie gelten je Eintrag der Liste."
        >
          Die Antwort nennt Quellen
        </Schalter>
        {w.quellen && (
          <div className="qd-eingabereihe">
            {QUELLEN.map(([feld, name]) => (
              <Textfeld
                key={feld}
                name={name}
                wert={w.quellen?.[feld] ?? ""}
                onWert={(wert) => onAendern({ quellen: { ...w.quellen!, [feld]: wert } })}
              />
            ))}
          </div>
        )}
        {p.protokoll === "rest" && (
          <div>
            <Knopf klein art="gefahr" onClick={p.onEntfernen}>
              Werkzeug entfernen
            </Knopf>
          </div>
        )}
      </details>
    </div>
  );
}

function Restangaben({
  w,
  onAendern: aendere,
}: {
  w: Anbindungswerkzeug;
  onAendern: (neu: Partial<Anbindungswerkzeug>) => void;
}) {
  // The schema follows the place-holders until somebody writes another one.
  const onAendern = (neu: Partial<Anbindungswerkzeug>) => {
    const folgt = !("schema" in neu) && JSON.stringify(w.schema) === JSON.stringify(schemaAus(w));
    aendere(folgt ? { ...neu, schema: schemaAus({ ...w, ...neu }) } : neu);
  };
  const [zeilen, setZeilen] = useState(() => alsZeilen(w.parameter));
  return (
    <>
      <Textblock
        name="Beschreibung"
        required
        rows={2}
        hinweis="Danach entscheidet der Assistent, wann er das Werkzeug nimmt."
        wert={w.beschreibung}
        onWert={(beschreibung) => onAendern({ beschreibung })}
      />
      <div className="qd-eingabereihe">
        <Textfeld
          name="Kennung"
          required
          pattern="[a-z0-9_]{1,64}"
          title="Kleinbuchstaben, Ziffern und _"
          wert={w.kennung}
          onWert={(kennung) => onAendern({ kennung })}
        />
        <Auswahl
          name="Methode"
          wert={w.methode}
          wahl={METHODEN}
          onWert={(methode) => onAendern({ methode, rumpf: methode === "GET" ? null : w.rumpf })}
        />
      </div>
      <Textfeld
        name="Pfad"
        placeholder="kunden/{nummer}"
        hinweis="Unter der Adresse der Verbindung. {nummer} steht für das Argument „nummer“."
        wert={w.pfad}
        onWert={(pfad) => onAendern({ pfad })}
      />
      <Textblock
        name="Abfrageparameter"
        rows={2}
        placeholder="suche=wort"
        hinweis="Einer in jeder Zeile: Name=Argument."
        wert={zeilen}
        onWert={(text) => {
          setZeilen(text);
          onAendern({ parameter: ausZeilen(text) });
        }}
      />
      {w.methode !== "GET" && (
        <Jsonfeld
          name="Anfragekörper"
          hinweis={'"{{text}}" steht für das Argument „text“, mit seinem Typ.'}
          wert={w.rumpf}
          onWert={(rumpf) => onAendern({ rumpf })}
        />
      )}
      <Jsonfeld
        name="Argumente (JSON-Schema)"
        hinweis="Entsteht aus den Platzhaltern. Beschreibungen helfen dem Assistenten."
        zeilen={7}
        wert={w.schema}
        onWert={(schema) => onAendern({ schema: schema as Record<string, unknown> })}
      />
    </>
  );
}
