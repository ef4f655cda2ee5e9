import { useEffect, useRef } from "react";
import { klassen } from "../../grund/text";
import { Aktionsknopf } from "../../teile/Aktionsknopf";
import { Auswahl, Feld } from "../../teile/Feld";
import { Fristfeld } from "../../teile/Fristfeld";
import { Ikone } from "../../teile/Ikone";
import { merkeTippen } from "../../grund/getipptes";
import { useSpeicher } from "../../grund/speicher";
import type { Aufgabe } from "../../typen";
import { gleichbleibend, kennung, schluessel } from "../ablage/aenderungen";
import { fachVon } from "../ablage/fach";
import { Zurueck } from "../ablage/Rahmen";
import { AUFGABENAKTIONEN, aendere, aufgaben, aufgabenordner, hakeAb, titelzeile } from "./aufgaben";
import { Haken } from "./Haken";

/** Everything about one task, to change in place. */
export function Aufgabenblatt({ aufgabe: a }: { aufgabe: Aufgabe }) {
  const faecher = useSpeicher(aufgaben.stand, (s) => s.je?.[a.konto]?.faecher) ?? [];
  const hier = fachVon(a, faecher);
  return (
    <>
      <div className="qd-rahmen-leiste">
        <Zurueck onZurueck={() => aufgaben.wahl.setze(null)} />
        <Aktionsknopf aktionen={AUFGABENAKTIONEN} name="erledigt" t={a} mitText />
        <Aktionsknopf aktionen={AUFGABENAKTIONEN} name="quelle" t={a} mitText />
        <span className="qd-luecke" />
        <Aktionsknopf aktionen={AUFGABENAKTIONEN} name="entfernen" t={a} />
      </div>
      <div className={klassen("qd-aufgabenblatt", a.erledigt && "qd-erledigt")}>
        <div className="qd-aufgabenblatt-titel">
          <Haken a={a} onHaken={() => hakeAb(a)} />
          <Titelfeld a={a} />
        </div>
        <Feld name="Frist">
          {(id) => (
            <Fristfeld id={id} wert={a.faelligMs} onWert={(faelligMs) => void aendere(a, { faelligMs })} />
          )}
        </Feld>
        {faecher.length > 1 && (
          <Auswahl
            name="Ordner"
            wahl={faecher.map((f) => [f.id, f.name] as const)}
            wert={hier?.id ?? ""}
            onWert={(id) =>
              void aufgabenordner.ablegen(
                a,
                faecher.find((f) => f.id === id)!,
              )
            }
          />
        )}
        {a.nurHier && (
          <p className="qd-schwach">
            <Ikone name="laptop" /> Diese Aufgabe gibt es nur auf diesem Rechner.
          </p>
        )}
      </div>
    </>
  );
}

/** Saved when the user goes on; Esc takes the old title back. */
function Titelfeld({ a }: { a: Aufgabe }) {
  const text = useSpeicher(titelzeile, (t) =>
    t && gleichbleibend(t.aufgabe) === schluessel(a) ? t.text : null,
  );
  const offen = useRef<() => void>(() => undefined);
  const wirdGesichert = useRef("");
  const uebernimm = () => {
    // Who leaves the view with a key leaves the field, too.
    if (text === null || wirdGesichert.current === text) return;
    const geschrieben = titelzeile.lies();
    const vergiss = () => titelzeile.setze((t) => (t === geschrieben ? null : t));
    const titel = text.trim();
    // Not before it is saved: a window that closes takes the cursor away, too, and finishes nothing any more.
    if (titel && titel !== a.titel) {
      wirdGesichert.current = text;
      // What the program has of it by then is forgotten with the order, also after a kill.
      void merkeTippen("formular/titel")
        .then(() => aendere(a, { titel }, geschrieben?.nummer))
        .then((gut) => {
          wirdGesichert.current = "";
          if (gut) vergiss();
        });
    } else vergiss();
  };
  offen.current = uebernimm;
  // Another task was chosen while this one was being written.
  useEffect(() => () => offen.current(), []);
  return (
    <div className="qd-waechst" data-text={text ?? a.titel}>
      <textarea
        rows={1}
        aria-label="Titel"
        value={text ?? a.titel}
        onChange={(e) =>
          titelzeile.setze({
            aufgabe: kennung(a),
            text: e.target.value.replaceAll("\n", " "),
            nummer: crypto.randomUUID(),
          })
        }
        onBlur={uebernimm}
        onKeyDown={(e) => {
          if (e.key === "Enter") {
            e.preventDefault();
            uebernimm();
          } else if (e.key === "Escape" && text !== null) {
            e.stopPropagation();
            titelzeile.setze(null);
          }
        }}
      />
    </div>
  );
}
