import { useState } from "react";
import { befehle } from "../../../befehle";
import { useLaden } from "../../../grund/laden";
import { useSpeicher } from "../../../grund/speicher";
import { Abschnitt } from "../../../teile/Abschnitt";
import { Auswahl } from "../../../teile/Feld";
import { Knopf, Symbolknopf } from "../../../teile/Knopf";
import { meldeFehler } from "../../../teile/Meldungen";
import { postfaecher } from "../../../zustand/postfach";

const ZUERST = 20;

/** With whom the user says du or Sie; prepared texts keep to it. */
export function Anreden() {
  const { konten, aktuell } = useSpeicher(postfaecher);
  const [gewaehlt, setGewaehlt] = useState<string | null>(null);
  const [alle, setAlle] = useState(false);
  const konto = gewaehlt ?? aktuell ?? "";
  const { wert: anreden, neu } = useLaden(konto, () => befehle.anreden({ konto: konto || null }));
  const tu = (was: Promise<unknown>) => was.then(neu, (e: unknown) => meldeFehler(e));
  if (!konten?.length) return null;
  return (
    <Abschnitt
      titel="Du oder Sie"
      text="Erkannt aus deinen Nachrichten oder von dir festgelegt. Vorbereitete Texte halten sich daran."
    >
      {konten.length > 1 && (
        <Auswahl
          name="Postfach"
          wert={konto}
          wahl={konten.map((k) => [k.adresse, k.adresse] as const)}
          onWert={setGewaehlt}
        />
      )}
      {anreden?.length === 0 && <p className="qd-schwach">Noch keine bekannt.</p>}
      <ul className="qd-anredeliste">
        {anreden?.slice(0, alle ? undefined : ZUERST).map((a) => (
          <li key={a.adresse}>
            <span>{a.adresse}</span>
            <select
              className="qd-eingabe"
              aria-label={`Anrede für ${a.adresse}`}
              value={a.anrede}
              onChange={(e) =>
                tu(
                  befehle.anrede_setzen({
                    adresse: a.adresse,
                    anrede: e.target.value as "du" | "sie",
                    konto,
                  }),
                )
              }
            >
              <option value="du">du</option>
              <option value="sie">Sie</option>
            </select>
            <Symbolknopf
              symbol="x"
              titel="Vergessen"
              onClick={() => tu(befehle.anrede_vergessen({ adresse: a.adresse, konto }))}
            />
          </li>
        ))}
      </ul>
      {!alle && anreden && anreden.length > ZUERST && (
        <Knopf art="leise" onClick={() => setAlle(true)}>
          Alle {anreden.length} zeigen
        </Knopf>
      )}
    </Abschnitt>
  );
}
