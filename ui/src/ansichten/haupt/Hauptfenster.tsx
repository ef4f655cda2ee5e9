import {
  Activity,
  memo,
  Suspense,
  useEffect,
  useInsertionEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ComponentType,
  type ReactNode,
} from "react";
import { useTasten, type Aktionen } from "../../teile/aktionen";
import { erstDasBild, kommendesBild } from "../../grund/bild";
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
import { hueteKontakte, vergissGesehene } from "./liegengeblieben";
import { NeuAnmelden } from "../start/NeuAnmelden";
import { Hinweisleiste } from "./Hinweisleiste";
import { Kopf } from "./Kopf";
import { absehbar, weg, zeige } from "../../zustand/weg";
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

type Gruppe = readonly [Hauptansicht, ...Hauptansicht[]];

/** Each view of the rail with those that are reached from it. */
const gruppiert = (ansichten: readonly Hauptansicht[]): Gruppe[] =>
  ansichten.filter((a) => !a.in).map((a) => [a, ...ansichten.filter((b) => b.in === a.id)]);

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

interface Platzeigenschaften {
  an: boolean;
  bleibt?: boolean;
  /** Is drawn while it is still hidden, to stand at once when it is shown. */
  bald?: boolean;
  children: ReactNode;
}

/** Comes with its first showing. Then it is only hidden while others are shown, if it stays at all. */
function Platz({ an, bleibt, bald, children }: Platzeigenschaften) {
  const [da, setDa] = useState(an);
  if ((an || (bald && bleibt)) && !da) setDa(true);
  return (an || (da && bleibt)) && <Activity mode={an ? "visible" : "hidden"}>{children}</Activity>;
}

const ruhendeIn = (ort: HTMLElement, gezeigt: string) =>
  ([...ort.children] as HTMLElement[]).filter((a) => a.dataset.gruppe !== gezeigt);

/**
 * React hides with `display: none`. That throws away where everything stands, and to find it again takes longer than
 * to paint it. So what rests keeps its place, beside the window.
 */
function lasseRuhen(ort: HTMLElement, gezeigt: string): void {
  for (const a of ruhendeIn(ort, gezeigt)) {
    a.toggleAttribute("data-ruht", true);
    a.ariaHidden = "true";
    if (a.style.getPropertyPriority("display")) a.style.display = ""; // React's, not the one from below
  }
}

/** Comes before anything in the view asks where it stands, or asks the program for something. */
function holeHervor(ort: HTMLElement, gezeigt: string): void {
  void erstDasBild();
  lasseRuhen(ort, gezeigt);
  for (const a of ort.children as HTMLCollectionOf<HTMLElement>) {
    if (a.dataset.gruppe !== gezeigt) continue;
    a.removeAttribute("data-ruht");
    a.ariaHidden = null;
    a.style.visibility = "";
  }
}

/**
 * React hides a view once more when it changes while it rests, and one that is drawn ahead. The keys don't find what
 * rests. To hide and to show it takes a while, so the one that is shown next can be seen already, until a key comes.
 */
function hueteRuhende(ort: HTMLElement, gezeigt: string, naechste: string | null): () => void {
  let stehtDasBild = false;
  const huete = () => {
    lasseRuhen(ort, gezeigt);
    for (const a of ruhendeIn(ort, gezeigt)) {
      const sicht = a.dataset.gruppe === naechste ? "" : "hidden";
      if (stehtDasBild && a.style.visibility !== sicht) a.style.visibility = sicht;
      wacht.observe(a, { attributeFilter: ["style"] });
    }
  };
  const taste = () => {
    naechste = null;
    huete();
  };
  addEventListener("keydown", taste, { capture: true, once: true });
  const wacht = new MutationObserver(huete);
  wacht.observe(ort, { childList: true });
  let giltNoch = true;
  void Promise.resolve(kommendesBild()).then(() => {
    stehtDasBild = true;
    if (giltNoch) huete();
  });
  // With another size nothing would stay where it is.
  const vergissPlaetze = () => ruhendeIn(ort, gezeigt).forEach((a) => (a.style.display = "none"));
  addEventListener("resize", vergissPlaetze);
  return () => {
    giltNoch = false;
    wacht.disconnect();
    removeEventListener("keydown", taste, { capture: true });
    removeEventListener("resize", vergissPlaetze);
  };
}

/** A view, its side bar, and the views that share it. While hidden they stay as they are. */
const Ansichtsgruppe = memo(function Ansichtsgruppe({
  gruppe,
  gezeigt,
}: {
  gruppe: Gruppe;
  gezeigt: string;
}) {
  const { id, Spalte, faltet } = gruppe[0];
  const flaeche = useRef<HTMLDivElement>(null);
  const feld = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const f = flaeche.current!;
    // Whoever comes back to a form goes on in it, and saves it with its keys.
    if (feld.current?.isConnected) feld.current.focus({ preventScroll: true });
    return () => {
      const hier = document.activeElement as HTMLElement;
      feld.current = f.contains(hier) && hier.closest("form") ? hier : null;
    };
  }, []);
  return (
    <div ref={flaeche} className="qd-haupt-ansicht" data-gruppe={id}>
      {Spalte && (
        <Seitenspalte faltet={faltet}>
          <Auffang text="Diese Leiste lässt sich nicht zeigen.">
            <Spalte />
          </Auffang>
        </Seitenspalte>
      )}
      <main className="qd-haupt-inhalt">
        {gruppe.map((a) => (
          <Platz key={a.id} an={a.id === gezeigt} bleibt={a.bleibt}>
            <Inhaltsplatz Inhalt={a.Inhalt} />
          </Platz>
        ))}
      </main>
    </div>
  );
});

export function Hauptfenster() {
  const { id } = useSpeicher(weg);
  const ansichten = useSpeicher(alleAnsichten);
  const ansicht = ansichten.find((a) => a.id === id) ?? ansichten[0]!;
  const gruppen = useMemo(() => gruppiert(ansichten), [ansichten]);
  const hier = gruppen.find((g) => g.includes(ansicht))!;
  const naechste = useSpeicher(absehbar);
  const zuletzt = useRef(new Map<string, string>());
  const ansichtsort = useRef<HTMLDivElement>(null);
  useInsertionEffect(() => {
    if (ansichtsort.current) holeHervor(ansichtsort.current, hier[0].id);
  }, [hier[0].id]);
  // What is hidden would go on taking the keys: React gives it the focus back when it has changed the page.
  useLayoutEffect(() => {
    const taste = document.activeElement as HTMLElement;
    const gruppe = taste.closest<HTMLElement>("[data-gruppe]");
    if (gruppe && gruppe.dataset.gruppe !== hier[0].id) taste.blur();
  }, [hier[0].id]);
  useEffect(() => hueteRuhende(ansichtsort.current!, hier[0].id, naechste), [hier[0].id, naechste]);
  useEffect(starteHaupttakte, []);
  useEffect(starteGastgeber, []);
  useEffect(ladeAnsichten, []);
  useEffect(hueteEntwuerfe, []);
  useEffect(vergissGesehene, []);
  useEffect(hueteFassung, []);
  useEffect(hueteZettel, []);
  useEffect(hueteTermine, []);
  useEffect(hueteKontakte, []);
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
          <div ref={ansichtsort} className="qd-haupt-ansichten">
            {gruppen.map((gruppe) => {
              const an = gruppe === hier;
              if (an) zuletzt.current.set(gruppe[0].id, ansicht.id);
              return (
                <Platz
                  key={gruppe[0].id}
                  an={an}
                  bleibt={gruppe.some((a) => a.bleibt)}
                  bald={gruppe[0].id === naechste}
                >
                  <Ansichtsgruppe
                    gruppe={gruppe}
                    gezeigt={zuletzt.current.get(gruppe[0].id) ?? gruppe[0].id}
                  />
                </Platz>
              );
            })}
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
