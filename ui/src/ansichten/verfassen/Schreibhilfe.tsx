import type { Editor } from "@tiptap/react";
import { useEffect, useState, type RefObject } from "react";
import { Ablehnung } from "../../aufruf";
import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { frage as fragen } from "../../teile/Dialog";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { melde } from "../../teile/Meldungen";
import type { Schreibhilfe as Hilfe } from "../../typenDienste";
import { hatModell, pruefeModell } from "../../zustand/modell";
import { Fragestand, useFrage, type Frage } from "../../teile/modell/useFrage";
import {
  behaeltAlles,
  eigentext,
  ersetze,
  mitFortsetzung,
  mitRand,
  verfolge,
  type Stelle,
} from "./eigentext";
import { unterschied } from "../../grund/unterschied";
import "./Schreibhilfe.css";

interface Vorschlag {
  titel: string;
  /** What it was made from. */
  alt: string;
  /** Where that stands now. */
  stelle: () => Stelle;
  text: string;
  /** The subject then, for a new one; null for a text. */
  betreff: string | null;
}

interface Umstaende {
  betreff: string;
  empfaenger: string;
  konto: string;
}

const HILFEN: readonly (readonly [text: string, symbol: string, hilfe: () => Promise<Hilfe>])[] = [
  ["Betreff vorschlagen", "text-t", async () => ({ art: "betreff" })],
  ["Rechtschreibung berichtigen", "check", async () => ({ art: "rechtschreibung" })],
  ["Kürzen", "scissors", async () => ({ art: "kuerzen" })],
  [
    "Stichpunkte ausformulieren",
    "list-bullets",
    async () => ({ art: "ausformulieren", laenge: await befehle.ki_laenge() }),
  ],
  ["Freundlicher", "smiley", async () => ({ art: "ton", ton: "freundlicher" })],
  ["Sachlicher", "scales", async () => ({ art: "ton", ton: "sachlicher" })],
];

const LUECKENHAFT =
  "Der Vorschlag lässt ein Bild, eine Tabelle oder ein Zitat aus. Markiere den Text davor oder danach und versuch es noch einmal.";

export type Schreibfrage = Frage<Vorschlag>;

export const useSchreibfrage = useFrage<Vorschlag>;

/** The button with the helps; there is none without a language model. */
export function Schreibhilfe({
  editor,
  frage,
  umstaende,
}: {
  editor: RefObject<Editor | null>;
  frage: Schreibfrage;
  umstaende: () => Umstaende;
}) {
  const da = useSpeicher(hatModell);
  useEffect(pruefeModell, []);
  if (!da) return null;
  const hilf = (titel: string, hilfe: () => Promise<Hilfe>) => {
    const vorlage = editor.current && eigentext(editor.current);
    if (!vorlage?.text.trim()) return melde("Schreib zuerst etwas; daran arbeitet die Schreibhilfe.");
    const alt = vorlage.text;
    const stelle = verfolge(editor.current!, vorlage);
    const jetzt = umstaende();
    frage.stelle(titel, async (ki) => {
      const e = await ki.schreibhilfe({ hilfe: await hilfe(), text: alt, ...jetzt });
      if (e.kind === "betreff") return { titel, alt, stelle, text: e.betreff, betreff: jetzt.betreff };
      if (!behaeltAlles(alt, e.text)) throw new Ablehnung(LUECKENHAFT);
      return { titel, alt, stelle, text: mitRand(alt, e.text), betreff: null };
    });
  };
  return (
    <Knopf
      klein
      art="leise"
      symbol="magic-wand"
      className="qd-brief-kurz"
      title="Schreibhilfe: für den markierten Text, sonst für alles, was du geschrieben hast"
      onClick={(e) =>
        zeigeMenue(
          e,
          HILFEN.map(([text, symbol, hilfe]) => ({ text, symbol, tu: () => hilf(text, hilfe) })),
        )
      }
    >
      <span>Schreibhilfe</span>
    </Knopf>
  );
}

const trotzdem = async (was: string): Promise<boolean> =>
  "ja" ===
  (await fragen({
    titel: "Trotzdem ersetzen?",
    text: `${was} hat sich geändert, seit der Vorschlag entstanden ist.`,
    ja: "Ersetzen",
  }));

/** The suggestion beside the text, until the user has decided. */
export function Schreibvorschlag({
  editor,
  frage,
  betreff,
  onBetreff,
}: {
  editor: RefObject<Editor | null>;
  frage: Schreibfrage;
  betreff: () => string;
  onBetreff: (betreff: string) => void;
}) {
  const [gezeigt, setGezeigt] = useState("");
  const v = frage.wert;
  useEffect(() => setGezeigt(v?.text ?? ""), [v]);
  if (!v && !frage.wartet && !frage.fehler) return null;
  const unveraendert = v?.text.trim() === v?.alt.trim();
  const uebernimm = async () => {
    if (!v || !editor.current) return;
    if (v.betreff !== null) {
      const da = betreff();
      if (da.trim() && da !== v.betreff && !(await trotzdem("Dein Betreff"))) return;
      onBetreff(gezeigt);
    } else {
      const neu = mitFortsetzung(v.alt, v.text, v.stelle().text);
      if (neu === null && !(await trotzdem("Dein Text"))) return;
      if (!ersetze(editor.current, v.stelle(), neu ?? v.text)) return melde(LUECKENHAFT, "fehler");
    }
    frage.raeume();
  };
  return (
    <aside className="qd-schreibvorschlag" aria-label="Schreibhilfe">
      {frage.fehler && (
        <Symbolknopf symbol="x" titel="Schließen" onClick={frage.raeume} className="qd-schreibvorschlag-zu" />
      )}
      <Fragestand frage={frage} />
      {v && (
        <>
          <h2>{v.titel}</h2>
          {unveraendert ? (
            <p>Hier gibt es nichts zu ändern.</p>
          ) : v.betreff !== null ? (
            <textarea
              className="qd-eingabe"
              aria-label="Vorschlag"
              value={gezeigt}
              onChange={(e) => setGezeigt(e.target.value)}
            />
          ) : (
            <p className="qd-unterschied" aria-label="Vorschlag" tabIndex={0}>
              {unterschied(v.alt, v.text).map((s, i) => {
                if (s.art === "gleich") return s.text;
                return s.art === "neu" ? <ins key={i}>{s.text}</ins> : <del key={i}>{s.text}</del>;
              })}
            </p>
          )}
          <div className="qd-knopfreihe">
            {!unveraendert && (
              <Knopf art="haupt" onClick={uebernimm}>
                Übernehmen
              </Knopf>
            )}
            <Knopf onClick={frage.raeume}>{unveraendert ? "Schließen" : "Verwerfen"}</Knopf>
          </div>
        </>
      )}
    </aside>
  );
}
