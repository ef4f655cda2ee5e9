import { useEffect, useState } from "react";
import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { klassen, mehrzahl } from "../../grund/text";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { frage } from "../../teile/Dialog";
import { Knopf } from "../../teile/Knopf";
import { melde } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe, Leiste } from "../../teile/Zustand";
import type { Erinnerungsversion, Gedaechtniseintrag } from "../../typenAssistent";
import { Fadenfrage } from "./Fadenfrage";
import { Nachlesen } from "./Nachlesen";
import { Pflegeformular } from "./Pflegeformular";
import { pflege, tue, type Gedaechtnis } from "./stand";

/** Where a statement comes from, in words that need no knowledge of the machinery. */
function herkunft(quelle: string): string {
  if (quelle.startsWith("KI-Ableitung")) return "aus deiner Nachricht entnommen";
  return quelle === "Vom Nutzer als gültig gewählt" ? "von dir als gültig gewählt" : quelle;
}

interface Eigenschaften {
  g: Gedaechtnis;
  e: Gedaechtniseintrag;
}

/** What was said about it, and the choice between that. */
function Verlauf({ g, e }: Eigenschaften) {
  const { gespraech, stand } = g;
  const { revision } = stand.intelligenz;
  const [ganz, setGanz] = useState(false);
  // A decision is about what stands here, so it carries the state that this belongs to.
  const { wert, fehler, neu } = useLaden(`${gespraech} ${e.id}`, async () => {
    const gesehen = { revision, aktuell: e.aktuell };
    return { ...gesehen, ...(await befehle.agent_erinnerung_verlauf({ gespraech, id: e.id })) };
  });
  const veraltet = wert && wert.revision !== revision;
  useEffect(() => {
    if (veraltet) neu();
  }, [veraltet, revision, neu]);

  if (!wert) return fehler ? <Fehlerleiste text={fehler} onErneut={neu} /> : <Gerippe zeilen={3} />;
  const offene = wert.konflikte.filter((k) => k.status === "offen");
  const strittig = new Set(offene.flatMap((k) => [k.alt, k.neu]));
  const wichtig = (v: Erinnerungsversion) => v.version === wert.aktuell || strittig.has(v.version);
  const gezeigte = ganz ? wert.versionen : wert.versionen.filter(wichtig);
  const uebrige = wert.versionen.length - gezeigte.length;
  const geltend = e.gesperrt ? "Zuletzt gültig" : offene.length ? "Bisherige Aussage" : "Gilt";
  const waehle = (v: Erinnerungsversion) =>
    tue(
      g,
      () =>
        befehle.agent_erinnerung_entscheiden({
          gespraech,
          id: e.id,
          erwartet: wert.aktuell,
          revision: wert.revision,
          version: v.version,
          sperren: false,
        }),
      "Ab jetzt gilt diese Aussage.",
    );
  return (
    <>
      <Fehlerleiste text={fehler} onErneut={neu} />
      {offene.map((k) => (
        <Leiste key={k.id} art="warnung" symbol="git-diff">
          {k.grund}
        </Leiste>
      ))}
      <ol className="qd-versionen">
        {gezeigte.map((v) => {
          const gilt = v.version === wert.aktuell;
          return (
            <li key={v.version} className={klassen(gilt && "qd-an")}>
              <header>
                <b>{gilt ? geltend : strittig.has(v.version) ? "Neue Aussage" : "Früher"}</b>
                <time title={vollesDatum(v.zeit)}>{kurzzeit(v.zeit)}</time>
                <span title={`Fassung ${v.nummer}, ${v.quelle}`}>{herkunft(v.quelle)}</span>
              </header>
              <p>{v.text}</p>
              <blockquote>„{v.zitat}“</blockquote>
              <div className="qd-knopfreihe">
                {(!gilt || offene.length > 0 || e.gesperrt) && (
                  // Until the new state is here the decision would be refused.
                  <Knopf klein mehrmals disabled={veraltet} onClick={() => waehle(v)}>
                    Als gültig übernehmen
                  </Knopf>
                )}
                <Nachlesen gespraech={gespraech} nachricht={v.beleg} zitat={v.zitat} />
              </div>
            </li>
          );
        })}
      </ol>
      {uebrige > 0 && (
        <div>
          <Knopf klein art="leise" onClick={() => setGanz(true)}>
            {mehrzahl(uebrige, "frühere Fassung", "frühere Fassungen")} zeigen
          </Knopf>
        </div>
      )}
    </>
  );
}

function Taten({ g, e }: Eigenschaften) {
  const { gespraech, stand } = g;
  const [verschiebt, setVerschiebt] = useState(false);
  const [pflegt, setPflegt] = useState(false);
  const schliesseAus = async () => {
    const antwort = await frage({
      titel: "Erinnerung ausschließen?",
      text: "Vemra verwendet sie dann nicht mehr. Sie bleibt hier stehen, und du kannst sie wieder als gültig übernehmen.",
      ja: "Ausschließen",
    });
    if (antwort !== "ja") return;
    await tue(g, () =>
      befehle.agent_erinnerung_entscheiden({
        gespraech,
        id: e.id,
        erwartet: e.aktuell,
        revision: stand.intelligenz.revision,
        version: e.aktuell,
        sperren: true,
      }),
    );
  };
  const pruefe = () =>
    tue(g, async () => melde((await befehle.agent_erinnerung_pruefen({ gespraech, id: e.id })).hinweis));
  const faeden = stand.intelligenz.faeden.filter((f) => f.id !== e.faden);
  return (
    <>
      <div className="qd-knopfreihe">
        {!e.gesperrt && (
          <Knopf klein onClick={schliesseAus}>
            Ausschließen
          </Knopf>
        )}
        {e.pflege.referenz && !e.gesperrt && (
          <Knopf klein onClick={pruefe}>
            Quelle prüfen
          </Knopf>
        )}
        <Knopf klein onClick={() => setVerschiebt(true)}>
          Verschieben …
        </Knopf>
        <Knopf klein aria-expanded={pflegt} onClick={() => setPflegt(!pflegt)}>
          Anheften und Gültigkeit
        </Knopf>
      </div>
      {pflegt && <Pflegeformular key={JSON.stringify(e.pflege)} g={g} e={e} />}
      {verschiebt && (
        <Fadenfrage
          titel="Erinnerung verschieben"
          text={`Sie gehört bisher zu „${e.thema}“.`}
          ja="Verschieben"
          ziele={faeden}
          mitTitel
          tu={(wahl) =>
            g.aendere(
              pflege(
                g,
                typeof wahl === "number"
                  ? { art: "zuordnen", id: e.id, ziel: wahl }
                  : { art: "abtrennen", id: e.id, titel: wahl },
              ),
            )
          }
          onSchliessen={() => setVerschiebt(false)}
        />
      )}
    </>
  );
}

/** One fact with its proof and everything that can be done with it. */
export function Erinnerung({ g, e }: Eigenschaften) {
  return (
    <div className="qd-fakt">
      {e.pflege.hinweis && <Leiste>{e.pflege.hinweis}</Leiste>}
      <Verlauf g={g} e={e} />
      <Taten g={g} e={e} />
    </div>
  );
}
