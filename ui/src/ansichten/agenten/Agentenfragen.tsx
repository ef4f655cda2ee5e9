import { useEffect, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { argumenttext, unverdreht } from "../../grund/argumente";
import { beiNeuem, einzeln } from "../../neues";
import { Knopf } from "../../teile/Knopf";
import { Leiste } from "../../teile/Zustand";
import type { McpFrage } from "../../typenDienste";
import { Rufangaben } from "../assistent/Rufangaben";
import { werkzeugname } from "../assistent/werkzeuge";
import "./Agentenfragen.css";

/** So long after a question has come nothing can be answered: the click may have been meant for the one before. */
const BEDENKZEIT = 800;

/**
 * The questions of outside agents, one at a time: whatever else arrives or is given up, the buttons stay where they
 * are and belong to what is shown.
 */
export function Agentenfragen() {
  const [fragen, setFragen] = useState<McpFrage[]>([]);
  useEffect(() => {
    const lade = einzeln(async () => setFragen(await befehle.mcp_fragen()));
    const ende = beiNeuem("rueckfragen", lade);
    lade();
    return ende;
  }, []);
  const erste = fragen[0];
  if (!erste) return null;
  return (
    <Agentenfrage
      key={erste.marke}
      frage={erste}
      weitere={fragen.length - 1}
      onBeantwortet={() => setFragen((alle) => alle.filter((f) => f.marke !== erste.marke))}
    />
  );
}

function Agentenfrage({
  frage: f,
  weitere,
  onBeantwortet,
}: {
  frage: McpFrage;
  weitere: number;
  onBeantwortet: () => void;
}) {
  const [fehler, setFehler] = useState<string | null>(null);
  const [bereit, setBereit] = useState(false);
  useEffect(() => {
    const uhr = setTimeout(() => setBereit(true), BEDENKZEIT);
    return () => clearTimeout(uhr);
  }, []);
  const antworte = async (entscheide: () => Promise<unknown>) => {
    try {
      await entscheide();
      onBeantwortet();
    } catch (e) {
      setFehler(fehlertext(e));
    }
  };
  return (
    <section className="qd-agentenfrage" role="alertdialog" aria-labelledby="qd-agentenfrage">
      <h2 id="qd-agentenfrage">MCP: Externes Programm möchte Änderungen ausführen</h2>
      <div className="qd-agentenfrage-inhalt">
        <p>
          <strong>{unverdreht(f.agent) || "Ein Programm ohne Namen"}</strong> fragt: {unverdreht(f.text)}
        </p>
        <h3>{werkzeugname(f.werkzeug)}</h3>
        <Rufangaben argumente={f.argumente} />
        <details>
          <summary>Aufruf im Wortlaut</summary>
          <pre>{`${f.werkzeug}\n${argumenttext(f.argumente)}`}</pre>
        </details>
      </div>
      {fehler && <Leiste art="fehler">{fehler}</Leiste>}
      <footer>
        <span>{weitere > 0 && `${weitere} weitere ${weitere === 1 ? "Frage" : "Fragen"} danach`}</span>
        <Knopf
          disabled={!bereit}
          title="Auch was in den nächsten fünf Minuten kommt"
          onClick={() => antworte(() => befehle.mcp_alle_ablehnen())}
        >
          Alle ablehnen
        </Knopf>
        <Knopf
          disabled={!bereit}
          onClick={() => antworte(() => befehle.mcp_antworten({ marke: f.marke, ja: false }))}
        >
          Ablehnen
        </Knopf>
        <Knopf
          art="haupt"
          disabled={!bereit}
          onClick={() => antworte(() => befehle.mcp_antworten({ marke: f.marke, ja: true }))}
        >
          Einmal erlauben
        </Knopf>
      </footer>
    </section>
  );
}
