import { useEffect, useRef, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { useUnfertig } from "../../grund/getipptes";
import { useLaden } from "../../grund/laden";
import { Abschnitt } from "../../teile/Abschnitt";
import { frage } from "../../teile/Dialog";
import { Schalter } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { kopiere } from "../../teile/kopieren";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe, Leiste } from "../../teile/Zustand";
import type { McpEinstellung, McpStand } from "../../typenDienste";
import "./Mcp.css";

/** The ticks by themselves, so that what isn't saved yet stays, whatever becomes of the others. */
function hakenAus({ config, rechte, auto_optionen }: McpStand): Record<string, boolean> {
  const da = (art: string, offen: readonly (readonly [string, string])[], an: readonly string[]) =>
    offen.map(([name]) => [`${art} ${name}`, an.includes(name)] as const);
  return Object.fromEntries([
    ["aktiv", config.aktiv],
    ...da("darf", rechte, config.rechte),
    ...da("ohne frage", auto_optionen, config.automatisch),
  ]);
}

function mitHaken({ config, rechte, auto_optionen }: McpStand, an: Record<string, boolean>): McpEinstellung {
  const gewaehlt = <T extends string>(art: string, offen: readonly (readonly [T, string])[]) =>
    offen.flatMap(([name]) => (an[`${art} ${name}`] ? [name] : []));
  return {
    ...config,
    aktiv: an.aktiv ?? false,
    rechte: gewaehlt("darf", rechte),
    automatisch: gewaehlt("ohne frage", auto_optionen),
  };
}

/** What most agents take, with the key or with a place for it. */
const konfiguration = (url: string, schluessel: string) =>
  JSON.stringify(
    {
      mcpServers: {
        "qxv-vemra": { type: "http", url, headers: { Authorization: `Bearer ${schluessel}` } },
      },
    },
    null,
    2,
  );

/** The way in for other programs' agents. */
export function Mcp() {
  const { wert, fehler, laedt, neu } = useLaden("mcp", befehle.mcp_stand);
  return (
    <>
      <Fehlerleiste text={fehler} onErneut={neu} />
      {!wert && laedt && <Gerippe zeilen={5} />}
      {wert && <Zugang stand={wert} onNeu={neu} />}
    </>
  );
}

function Zugang({ stand, onNeu }: { stand: McpStand; onNeu: () => void }) {
  const { wert: haken, offen: geaendert, aendere, gesichert } = useUnfertig("mcp", hakenAus(stand));
  const config = mitHaken(stand, haken);
  const [fehler, setFehler] = useState<string | null>(null);
  const [schluessel, setSchluessel] = useState<string | null>(null);
  const speichere = async (neuerSchluessel: boolean) => {
    try {
      await befehle.mcp_einstellen({ config, neuerSchluessel });
      gesichert();
      setFehler(null);
      setSchluessel(null);
      melde(neuerSchluessel ? "Der Schlüssel ist erneuert." : "Gespeichert.");
    } catch (e) {
      setFehler(fehlertext(e));
    }
    onNeu();
  };
  const erneuere = async () => {
    const antwort = await frage({
      titel: "Schlüssel erneuern?",
      text: "Kein Agent kommt mehr herein, bis du ihm den neuen Schlüssel gibst.",
      ja: "Erneuern",
      gefahr: true,
    });
    if (antwort === "ja") await speichere(true);
  };
  const zeige = async () => {
    try {
      setSchluessel(schluessel ? null : await befehle.mcp_schluessel());
    } catch (e) {
      meldeFehler(e);
    }
  };
  const klage = fehler ?? stand.fehler;
  // Who has just saved looks at the button, far below.
  const anfang = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (klage) anfang.current?.scrollIntoView({ block: "center" });
  }, [klage]);
  return (
    <>
      <Abschnitt
        titel="1. Zugang einschalten"
        text="Agenten anderer Programme auf diesem Rechner können dann mit deinen Postfächern arbeiten. Von außen ist der Zugang nicht erreichbar."
      >
        {klage && (
          <div ref={anfang}>
            <Leiste art="fehler">{klage}</Leiste>
          </div>
        )}
        <Schalter an={config.aktiv} onAn={(aktiv) => aendere({ aktiv })}>
          Zugang für Agenten (MCP)
        </Schalter>
      </Abschnitt>
      <Abschnitt
        titel="2. Rechte wählen"
        text="Lesen dürfen Agenten ohne Nachfrage, auch Anhänge. Was etwas ändert, sendet oder auf diesem Rechner speichert, siehst du vorher und erlaubst es jedes Mal."
      >
        {stand.rechte.map(([name, text]) => (
          <Schalter
            key={name}
            an={config.rechte.includes(name)}
            onAn={(an) => aendere({ [`darf ${name}`]: an })}
          >
            {text}
          </Schalter>
        ))}
        <h3>Ohne Nachfrage erlauben</h3>
        {stand.auto_optionen.map(([name, text]) => (
          <Schalter
            key={name}
            an={config.automatisch.includes(name)}
            disabled={!stand.werkzeuge.some((w) => w.name === name && config.rechte.includes(w.recht))}
            onAn={(an) => aendere({ [`ohne frage ${name}`]: an })}
          >
            {text}
          </Schalter>
        ))}
        <div className="qd-knopfreihe qd-formularfuss">
          <Knopf art="haupt" disabled={!geaendert && !klage} onClick={() => speichere(false)}>
            Speichern
          </Knopf>
        </div>
        {geaendert && stand.laeuft && <p>Speichern trennt verbundene Agenten; sie melden sich neu an.</p>}
      </Abschnitt>
      <Abschnitt
        titel="3. Agenten verbinden"
        text={
          stand.laeuft
            ? "Füge diese Konfiguration beim Agenten ein, meist unter „MCP-Server“. Der Schlüssel öffnet deine Postfächer; gib ihn sonst niemandem."
            : "Sobald der Zugang läuft, stehen hier Adresse und Konfiguration."
        }
      >
        {stand.laeuft && (
          <>
            <pre className="qd-mcp-konfiguration">{konfiguration(stand.url, schluessel ?? "…")}</pre>
            <div className="qd-knopfreihe">
              <Knopf
                art="haupt"
                symbol="copy"
                onClick={() =>
                  kopiere(
                    befehle.mcp_schluessel().then((s) => konfiguration(stand.url, s)),
                    "Konfiguration kopiert.",
                  )
                }
              >
                Konfiguration kopieren
              </Knopf>
              <Knopf onClick={() => kopiere(stand.url, "Adresse kopiert.")}>Adresse kopieren</Knopf>
              <Knopf onClick={() => kopiere(befehle.mcp_schluessel(), "Schlüssel kopiert.")}>
                Schlüssel kopieren
              </Knopf>
              <Knopf mehrmals onClick={zeige}>
                {schluessel ? "Schlüssel verbergen" : "Schlüssel anzeigen"}
              </Knopf>
              <Knopf disabled={geaendert} onClick={erneuere}>
                Schlüssel erneuern …
              </Knopf>
            </div>
          </>
        )}
      </Abschnitt>
      <Abschnitt titel="Was Agenten können">
        <details>
          <summary>{stand.werkzeuge.length} Werkzeuge</summary>
          <ul className="qd-mcp-werkzeuge">
            {stand.werkzeuge.map((w) => (
              <li key={w.name} className={stand.config.rechte.includes(w.recht) ? undefined : "qd-aus"}>
                <code>{w.name}</code>
                {w.bestaetigung && <span className="qd-etikett">fragt nach</span>}
                <p>{w.beschreibung}</p>
              </li>
            ))}
          </ul>
        </details>
      </Abschnitt>
    </>
  );
}
