import { useEffect, useRef, useState } from "react";
import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { speicher, useSpeicher } from "../../grund/speicher";
import { leitung } from "../../leitung";
import { frage } from "../Dialog";
import { Knopf, Symbolknopf } from "../Knopf";
import { melde, meldeFehler } from "../Meldungen";
import { nimmAuf, type Aufnahme } from "./mikrofon";
import "./Diktat.css";

const HOECHSTENS = 3 * 60_000;

const hatDiktat = speicher(false);

/** Asks again whether a speech model is installed. */
export function pruefeDiktat(): void {
  befehle.diktat_lage().then(
    ({ hier }) => hatDiktat.setze(hier),
    () => undefined,
  );
}

/** What was said, with the blanks that set it apart from the text around it. */
export function eingepasst(davor: string, text: string, danach: string): string {
  return (/[^\s(„»/-]$/.test(davor) ? " " : "") + text + (/^[\p{L}\p{N}(„»]/u.test(danach) ? " " : "");
}

async function darfHoeren(): Promise<boolean> {
  if (liesSeite("mikrofon", false)) return true;
  const antwort = await frage({
    titel: "Mikrofon verwenden?",
    text: "Gehört wird nur, während du diktierst. Was du sagst, bleibt auf diesem Rechner.",
    ja: "Erlauben",
  });
  return antwort === "ja" && merkeSeite("mikrofon", true);
}

/** How far the writing has come, in no more room than the words it begins with. */
function fortschritt(bisher: string): string {
  return bisher ? `… ${bisher.slice(-16).replace(/^\S*\s+(?=\S)/, "")} …` : "Wird geschrieben …";
}

/** One dictation, from the press of the button until its text is there. */
interface Lauf {
  aufnahme?: Aufnahme;
  schreibt?: boolean;
  ende?: () => void;
}

let laufende = 0;

/** What is being said belongs to the text in this window, and is not there yet. */
export const wirdDiktiert = () => laufende > 0;

/**
 * The microphone beside a text field; there is none without a speech model. `merkeStelle` is asked when the user has
 * spoken, and answers what writes the words there: he types on while they come.
 */
export function Diktat({ merkeStelle }: { merkeStelle: () => (text: string) => void }) {
  const da = useSpeicher(hatDiktat);
  const [stand, setStand] = useState<"still" | "hoert" | "schreibt">("still");
  const [bisher, setBisher] = useState("");
  const lauf = useRef<Lauf | null>(null);
  const pegel = useRef<HTMLSpanElement>(null);
  useEffect(pruefeDiktat, []);
  useEffect(() => {
    if (stand === "still") return;
    laufende++;
    return () => void laufende--;
  }, [stand === "still"]);

  const brichAb = () => {
    const alter = lauf.current;
    lauf.current = null;
    alter?.aufnahme?.beende();
    alter?.ende?.();
    setStand("still");
  };
  const ziel = useRef(merkeStelle);
  ziel.current = merkeStelle;

  const schreibe = async (meiner: Lauf) => {
    const { aufnahme } = meiner;
    if (meiner !== lauf.current || !aufnahme) return;
    meiner.aufnahme = undefined;
    meiner.schreibt = true;
    meiner.ende?.();
    const draht = leitung((text) => meiner === lauf.current && setBisher(text));
    meiner.ende = draht.lege;
    const fuegeEin = ziel.current();
    setBisher("");
    setStand("schreibt");
    const text = await draht.befehle.diktat_hier({ aufnahme: aufnahme.beende() });
    if (meiner !== lauf.current) return;
    if (text) fuegeEin(text);
    else melde("Es war nichts zu verstehen.");
    brichAb();
  };
  const scheitere = (meiner: Lauf) => (fehler: unknown) => {
    if (meiner !== lauf.current) return;
    meldeFehler(fehler);
    brichAb();
  };
  useEffect(
    () => () => {
      // Who looks at something else meanwhile finds the words when he comes back.
      const meiner = lauf.current;
      if (meiner?.aufnahme) void schreibe(meiner).catch(scheitere(meiner));
      else if (!meiner?.schreibt) brichAb();
    },
    [],
  );
  const beginne = async (meiner: Lauf) => {
    if (!(await darfHoeren())) return brichAb();
    const fertig = () => void schreibe(meiner).catch(scheitere(meiner));
    const aufnahme = await nimmAuf(fertig);
    if (meiner !== lauf.current) return void aufnahme.beende();
    meiner.aufnahme = aufnahme;
    const uhr = setTimeout(fertig, HOECHSTENS);
    const takt = setInterval(() => {
      pegel.current?.style.setProperty("--pegel", String(aufnahme.pegel()));
    }, 50);
    meiner.ende = () => {
      clearTimeout(uhr);
      clearInterval(takt);
    };
    setStand("hoert");
  };
  const druecke = () => {
    const meiner = lauf.current;
    if (meiner) return void schreibe(meiner).catch(scheitere(meiner));
    const neuer: Lauf = {};
    lauf.current = neuer;
    void beginne(neuer).catch(scheitere(neuer));
  };

  if (!da) return null;
  return (
    // The text keeps the focus and its cursor.
    <span className="qd-diktat" data-stand={stand} onMouseDown={(e) => e.preventDefault()}>
      {stand !== "still" && (
        <>
          {stand === "hoert" ? (
            <span ref={pegel} className="qd-pegel" role="img" aria-label="Lautstärke" />
          ) : (
            <span role="status">{fortschritt(bisher)}</span>
          )}
          <Knopf klein art="leise" onClick={brichAb}>
            Abbrechen
          </Knopf>
        </>
      )}
      <Symbolknopf
        symbol={stand === "schreibt" ? "circle-notch" : "microphone"}
        gefuellt={stand === "hoert"}
        an={stand === "hoert"}
        titel={stand === "hoert" ? "Diktat beenden" : "Diktieren"}
        disabled={stand === "schreibt"}
        onClick={druecke}
      />
    </span>
  );
}
