import { useEffect, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { argumenttext, unverdreht } from "../../grund/argumente";
import { beiNeuem, einzeln } from "../../neues";
import { Fremdfrage } from "../../teile/Fremdfrage";
import { Antwortknopf } from "../../teile/Antwortknopf";
import type { McpFrage } from "../../typenDienste";
import { Rufangaben } from "../assistent/Rufangaben";
import { werkzeugname } from "../assistent/werkzeuge";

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
  const antworte = async (entscheide: () => Promise<unknown>) => {
    try {
      await entscheide();
      onBeantwortet();
    } catch (e) {
      setFehler(fehlertext(e));
    }
  };
  const lehneAb = () => antworte(() => befehle.mcp_antworten({ marke: f.marke, ja: false }));
  return (
    <Fremdfrage
      titel="MCP: Externes Programm möchte Änderungen ausführen"
      fehler={fehler}
      onNein={lehneAb}
      fuss={
        <>
          <span>{weitere > 0 && `${weitere} weitere ${weitere === 1 ? "Frage" : "Fragen"} danach`}</span>
          <Antwortknopf
            title="Auch was in den nächsten fünf Minuten kommt"
            onClick={() => antworte(() => befehle.mcp_alle_ablehnen())}
          >
            Alle ablehnen
          </Antwortknopf>
          <Antwortknopf onClick={lehneAb}>Ablehnen</Antwortknopf>
          <Antwortknopf
            art="haupt"
            onClick={() => antworte(() => befehle.mcp_antworten({ marke: f.marke, ja: true }))}
          >
            Einmal erlauben
          </Antwortknopf>
        </>
      }
    >
      <p>
        <strong>{unverdreht(f.agent) || "Ein Programm ohne Namen"}</strong> fragt: {unverdreht(f.text)}
      </p>
      <h3>{werkzeugname(f.werkzeug, f.argumente)}</h3>
      <Rufangaben argumente={f.argumente} />
      <details>
        <summary>Aufruf im Wortlaut</summary>
        <pre>{`${f.werkzeug}\n${argumenttext(f.argumente)}`}</pre>
      </details>
    </Fremdfrage>
  );
}
