import { Activity, memo, Suspense, useEffect, useState, type ComponentType, type ReactNode } from "react";
import { useTasten, type Aktionen } from "../../teile/aktionen";
import { useSpeicher } from "../../grund/speicher";
import { Auffang } from "../../teile/Auffang";
import { setzeEntfernen } from "../../zustand/hinweise";
import { beiAenderung, starteHaupttakte } from "../../zustand/takte";
import { Agentenfragen } from "../agenten/Agentenfragen";
import { offen, zeigeAssistent } from "../assistent/gespraech";
import { entferneKonto } from "../einstellungen/kontenTaten";
import { Editorort } from "../kalender/Editorort";
import { hueteAufgaben } from "../aufgaben/aufgaben";
import { hueteTermine } from "../kalender/hueten";
import { sucheSpamfilter } from "../einstellungen/spamfilter/suchen";
import { hueteZettel } from "../notizen/sichern";
import { starteGastgeber } from "../plugins/gastgeber";
import { Zustimmungen } from "../plugins/Zustimmung";
import { ladePostausgang } from "../postausgang/auftraege";
import {
  alleAnsichten,
  ANSICHTEN,
  ladeAnsichten,
  NEUE_NACHRICHT,
  OBEN_RECHTS,
  RECHTS,
  type Hauptansicht,
} from "./ansichten";
import { Ansichtsleiste } from "./Ansichtsleiste";
import { Seitenspalte } from "./Seitenspalte";
import { hueteEntwuerfe } from "./entwuerfe";
import { hueteFassung } from "./fassung";
import { vergissGesehene } from "./liegengeblieben";
import { NeuAnmelden } from "../start/NeuAnmelden";
import { Hinweisleiste } from "./Hinweisleiste";
import { Kopf } from "./Kopf";
import { weg, zeige } from "../../zustand/weg";
import "./Hauptfenster.css";

setzeEntfernen(entferneKonto);

const AKTIONEN: Aktionen<Hauptansicht> = [
  {
    name: "neu",
    text: (a) => (a.neu ?? NEUE_NACHRICHT).text,
    symbol: (a) => (a.neu ?? NEUE_NACHRICHT).symbol,
    taste: "Strg+N",
    tu: (a) => (a.neu ?? NEUE_NACHRICHT).tu(),
  },
  ...ANSICHTEN.map((a) => ({
    name: a.id,
    text: a.titel,
    symbol: a.ikone,
    taste: a.taste,
    tu: () => zeige(a.id),
  })),
  {
    name: "assistent",
    text: "Vemra",
    symbol: "chat-teardrop-text",
    taste: "Strg+J",
    tu: () => zeigeAssistent(!offen.lies()),
  },
];

/** What the window itself changes draws no view anew. */
const Inhaltsplatz = memo(function Inhaltsplatz({ Inhalt }: { Inhalt: ComponentType }) {
  return (
    <Auffang>
      <Suspense>
        <Inhalt />
      </Suspense>
    </Auffang>
  );
});

/** Comes with its first showing and is only hidden afterwards. */
function Bleibend({ an, children }: { an: boolean; children: ReactNode }) {
  const [gezeigt, setGezeigt] = useState(an);
  if (an && !gezeigt) setGezeigt(true);
  return gezeigt && <Activity mode={an ? "visible" : "hidden"}>{children}</Activity>;
}

export function Hauptfenster() {
  const { id } = useSpeicher(weg);
  const ansichten = useSpeicher(alleAnsichten);
  const ansicht = ansichten.find((a) => a.id === id) ?? ansichten[0]!;
  const { Spalte } = ansicht;
  useEffect(starteHaupttakte, []);
  useEffect(starteGastgeber, []);
  useEffect(ladeAnsichten, []);
  useEffect(hueteEntwuerfe, []);
  useEffect(vergissGesehene, []);
  useEffect(hueteFassung, []);
  useEffect(hueteZettel, []);
  useEffect(hueteTermine, []);
  useEffect(hueteAufgaben, []);
  useEffect(sucheSpamfilter, []);
  useEffect(() => {
    void ladePostausgang();
    return beiAenderung(() => void ladePostausgang());
  }, []);
  useTasten(AKTIONEN, ansicht);
  return (
    <div className="qd-haupt">
      <Ansichtsleiste />
      <div className="qd-haupt-flaeche">
        <Kopf ansicht={ansicht} />
        <Hinweisleiste />
        <NeuAnmelden />
        <div className="qd-haupt-mitte">
          <div className="qd-haupt-ansicht">
            {Spalte && (
              <Seitenspalte faltet={ansicht.faltet}>
                <Auffang key={ansicht.in ?? ansicht.id} text="Diese Leiste lässt sich nicht zeigen.">
                  <Spalte />
                </Auffang>
              </Seitenspalte>
            )}
            <main className="qd-haupt-inhalt">
              {ansichten
                .filter((a) => a.bleibt)
                .map((a) => (
                  <Bleibend key={a.id} an={a === ansicht}>
                    <Inhaltsplatz Inhalt={a.Inhalt} />
                  </Bleibend>
                ))}
              {!ansicht.bleibt && <Inhaltsplatz key={ansicht.id} Inhalt={ansicht.Inhalt} />}
            </main>
          </div>
          <div className="qd-oben-rechts">
            {OBEN_RECHTS.map((Tafel, i) => (
              <Auffang key={i} text={null}>
                <Tafel />
              </Auffang>
            ))}
          </div>
          {RECHTS.map((Tafel, i) => (
            <Auffang key={i} text={null}>
              <Tafel />
            </Auffang>
          ))}
        </div>
      </div>
      <Editorort />
      <Zustimmungen />
      <Auffang text={null}>
        <Agentenfragen />
      </Auffang>
    </div>
  );
}
