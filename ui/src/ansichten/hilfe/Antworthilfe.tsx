import { useState } from "react";
import { befehle } from "../../befehle";
import { useUnfertig } from "../../grund/getipptes";
import { useLaden } from "../../grund/laden";
import { klassen } from "../../grund/text";
import { zeigeGanz } from "../../grund/zeigen";
import { Auswahl, Textblock } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { LAENGEN } from "../../teile/modell/laengen";
import { Pruefbitte } from "../../teile/modell/Modelltext";
import { Fragestand, useFrage } from "../../teile/modell/useFrage";
import type { NachrichtVoll } from "../../typen";
import type { Hilfsergebnis, Laenge } from "../../typenDienste";
import { uebernimmAntwort } from "./antwort";
import { Kasten } from "./Kasten";

type Vorschlag = Extract<Hilfsergebnis, { kind: "options" | "drafts" }>;
type Fertige = Extract<Hilfsergebnis, { kind: "reply" }>;

interface Eigenschaften {
  n: NachrichtVoll;
  konto: string;
  vorschlag: Vorschlag;
  onSchliessen: () => void;
}

/** From a decision to a written answer: the user chooses, adds what the model can't know, and takes it over. */
export function Antworthilfe({ n, konto, vorschlag, onSchliessen }: Eigenschaften) {
  const wahl =
    vorschlag.kind === "options"
      ? vorschlag.options.map((o) => ({ titel: o.title, text: o.effect }))
      : vorschlag.drafts.map((d) => ({ titel: d.title, text: d.preview }));
  const [gewaehlt, setGewaehlt] = useState<number | null>(null);
  const {
    wert: { angaben },
    aendere,
    verwirf,
  } = useUnfertig(`antwortangaben ${konto}/${n.id}`, { angaben: "" });
  const [laenge, setLaenge] = useState<Laenge | null>(null);
  const { wert: uebliche } = useLaden("laenge", befehle.ki_laenge);
  const antwort = useFrage<Fertige>();

  const schreibe = (i: number, details: string) => {
    setGewaehlt(i);
    antwort.stelle("Die Antwort wird geschrieben", async (ki) => {
      const length = laenge ?? uebliche ?? "mittel";
      const task = { art: "reply", choice: wahl[i]!.titel, details, length } as const;
      const fertig = (await ki.assist_task({ id: n.id, konto, task })) as Fertige;
      // Should the user leave now, it waits at the message. Without it nothing is lost that is not on screen.
      void befehle
        .entwurf_vermerken({ id: n.id, konto, betreff: fertig.subject, text: fertig.text })
        .catch(() => undefined);
      return fertig;
    });
  };
  const entwuerfe = vorschlag.kind === "drafts";
  return (
    <Kasten
      titel={vorschlag.kind === "options" ? vorschlag.request : "Welcher Entwurf soll es werden?"}
      onSchliessen={onSchliessen}
    >
      <div className="qd-haltungen" role="radiogroup" aria-label="Antwort">
        {wahl.map((w, i) => (
          <button
            key={i}
            type="button"
            role="radio"
            aria-checked={gewaehlt === i}
            className={klassen(gewaehlt === i && "qd-an")}
            onClick={() => (entwuerfe ? schreibe(i, w.text) : setGewaehlt(i))}
          >
            <strong>{w.titel}</strong>
            <span>{w.text}</span>
          </button>
        ))}
      </div>
      {!entwuerfe && gewaehlt !== null && (
        <div className="qd-hilfeangaben" ref={zeigeGanz}>
          <Textblock
            name="Das soll noch hinein"
            rows={2}
            wert={angaben}
            onWert={(angaben) => aendere({ angaben })}
            placeholder="Was die andere Seite von dir wissen muss"
          />
          <Auswahl name="Länge" wert={laenge ?? uebliche ?? "mittel"} wahl={LAENGEN} onWert={setLaenge} />
          <Knopf art="haupt" disabled={antwort.wartet !== null} onClick={() => schreibe(gewaehlt, angaben)}>
            Antwort schreiben
          </Knopf>
        </div>
      )}
      <Fragestand frage={antwort} />
      {antwort.wert && (
        <div className="qd-hilfe-text" ref={zeigeGanz}>
          <strong>{antwort.wert.subject}</strong>
          <p>{antwort.wert.text}</p>
          <Pruefbitte was={antwort.wert.zuPruefen} />
          <Knopf
            art="haupt"
            onClick={() => {
              verwirf();
              return uebernimmAntwort(n, konto, antwort.wert!.subject, antwort.wert!.text);
            }}
          >
            In Antwort übernehmen
          </Knopf>
        </div>
      )}
    </Kasten>
  );
}
