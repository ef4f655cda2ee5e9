import { memo, useMemo } from "react";
import { klassen } from "../../grund/text";
import { oeffneLink } from "../../teile/fenster";
import { useJawort } from "../../teile/jawort";
import { bloecke, type Block } from "./bloecke";
import { Diagramm } from "./Diagramm";
import { Karten } from "./Karten";
import { absaetze, type Absatz, type Stueck } from "./markdown";
import { Hintergrund, Regeln } from "./Stand";
import "./Antwort.css";

/** The text may say anything; where it leads stands in the hint. */
export function Weblink({ ziel, text }: { ziel: string; text: string }) {
  return (
    <a
      href={ziel}
      title={ziel}
      onClick={(e) => {
        e.preventDefault();
        oeffneLink(ziel);
      }}
      onAuxClick={(e) => e.preventDefault()}
    >
      {text}
    </a>
  );
}

const MARKEN = { fett: "strong", kursiv: "em", gestrichen: "s" } as const;

function Stuecke({ teile }: { teile: Stueck[] }) {
  return teile.map((s, i) => {
    if (typeof s === "string") return s;
    if (s.art === "code") return <code key={i}>{s.text}</code>;
    if (s.art === "link") return <Weblink key={i} {...s} />;
    const Marke = MARKEN[s.art];
    return (
      <Marke key={i}>
        <Stuecke teile={s.teile} />
      </Marke>
    );
  });
}

function Absaetze({ absaetze }: { absaetze: Absatz[] }) {
  return absaetze.map((a, i) => {
    if (a.art === "liste") {
      const punkte = a.punkte.map((p, j) => (
        <li key={j}>
          <Absaetze absaetze={p} />
        </li>
      ));
      return a.anfang === null ? (
        <ul key={i}>{punkte}</ul>
      ) : (
        <ol key={i} start={a.anfang}>
          {punkte}
        </ol>
      );
    }
    if (a.art === "strich") return <hr key={i} />;
    if (a.art === "roh")
      return (
        <pre key={i} tabIndex={0}>
          {a.text}
        </pre>
      );
    if (a.art === "zitat")
      return (
        <blockquote key={i}>
          <Absaetze absaetze={a.inhalt} />
        </blockquote>
      );
    if (a.art === "tabelle")
      return (
        <div key={i} className="qd-antwort-tabelle" tabIndex={0}>
          <table>
            <thead>
              <tr>
                {a.kopf.map((z, j) => (
                  <th key={j} className={klassen(a.rechts[j] && "qd-rechts")}>
                    <Stuecke teile={z} />
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {a.zeilen.map((zeile, j) => (
                <tr key={j}>
                  {zeile.map((z, k) => (
                    <td key={k} className={klassen(a.rechts[k] && "qd-rechts")}>
                      <Stuecke teile={z} />
                    </td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      );
    return (
      <p key={i} className={klassen(a.art === "titel" && "qd-antwort-titel")}>
        <Stuecke teile={a.teile} />
      </p>
    );
  });
}

/** The model's words, which the user makes his own. */
function Satz({ satz, onSatz }: { satz: string; onSatz: (satz: string) => unknown }) {
  const { knopf } = useJawort(() => onSatz(satz));
  return (
    <button type="button" {...knopf}>
      {satz}
    </button>
  );
}

function Baustein({ block: b, onSatz }: { block: Block; onSatz?: (satz: string) => unknown }) {
  switch (b.art) {
    case "text":
      return <Absaetze absaetze={absaetze(b.text)} />;
    case "roh":
      return <pre tabIndex={0}>{b.text}</pre>;
    case "entsteht":
      return <div className="qd-antwort-entsteht" />;
    case "kennzahlen":
      return (
        <dl className="qd-kennzahlen">
          {b.werte.map((k, i) => (
            <div key={i}>
              <dt>{k.titel}</dt>
              <dd>{k.wert}</dd>
              {k.hinweis && <dd className="qd-kennzahl-hinweis">{k.hinweis}</dd>}
            </div>
          ))}
        </dl>
      );
    case "diagramm":
      return <Diagramm {...b.diagramm} />;
    case "karten":
      return <Karten karten={b.karten} />;
    case "vorschlaege":
      return (
        onSatz && (
          <div className="qd-satzwahl">
            {b.saetze.map((satz, i) => (
              <Satz key={i} satz={satz} onSatz={onSatz} />
            ))}
          </div>
        )
      );
    case "regeln":
      return <Regeln ids={b.ids} />;
    case "hintergrund":
      return <Hintergrund damals={b.damals} />;
  }
}

/** What the model wrote. Everything in it becomes text, never markup. */
export const Antwort = memo(function Antwort({
  text,
  entsteht = false,
  onSatz,
}: {
  text: string;
  entsteht?: boolean;
  /** Sends a suggested sentence. Without it no suggestions are shown. */
  onSatz?: (satz: string) => unknown;
}) {
  const teile = useMemo(() => bloecke(text, entsteht), [text, entsteht]);
  return (
    <div className="qd-antwort">
      {teile.map((b, i) => (
        <Baustein key={i} block={b} onSatz={onSatz} />
      ))}
    </div>
  );
});
