import { useState } from "react";
import { fehlertext } from "../../../aufruf";
import { befehle } from "../../../befehle";
import { useGeheimnis } from "../../../grund/getipptes";
import { mehrzahl } from "../../../grund/text";
import { Abschnitt } from "../../../teile/Abschnitt";
import { Auswahl, Schalter, Textfeld } from "../../../teile/Feld";
import { beiEsc, verlasseFormular } from "../../../teile/formularende";
import { Knopf, useArbeit } from "../../../teile/Knopf";
import { melde } from "../../../teile/Meldungen";
import { SICHERTASTEN } from "../../../teile/sichertasten";
import { Leiste } from "../../../teile/Zustand";
import type { Anbindungswerkzeug, Verbindung } from "../../../typenDienste";
import { Probe } from "./Probe";
import { kennungAus, neuesWerkzeug, nimmAngebot } from "./verbindung";
import { Werkzeugfeld } from "./Werkzeugfeld";

const ARTEN = [
  ["crm", "Kundensystem (CRM)"],
  ["rag", "Wissenssuche (RAG)"],
  ["sonstige", "Anderes System"],
] as const;

const OHNE_TLS = /^http:\/\/(?!(localhost|127\.0\.0\.1|\[::1\])([:/]|$))/i;

export interface OffeneVerbindung {
  /** As it stands in the form. Its key is never kept here. */
  v: Verbindung;
  gespeichert: Verbindung;
}

interface FormularEigenschaften {
  offen: OffeneVerbindung;
  onOffen: (neu: (alt: OffeneVerbindung) => OffeneVerbindung) => void;
  /** What is stored. */
  liste: readonly { verbindung: Verbindung; hatSchluessel: boolean }[];
  /** Reads the list again. */
  onGespeichert: () => Promise<unknown>;
  onSchliessen: () => void;
}

export function Verbindungsformular(p: FormularEigenschaften) {
  const { v, gespeichert } = p.offen;
  const setV = (neu: (alt: Verbindung) => Verbindung) => p.onOffen((o) => ({ ...o, v: neu(o.v) }));
  const [schluessel, setSchluessel] = useGeheimnis("anbindung");
  const [loeschen, setLoeschen] = useState(false);
  const [fehler, setFehler] = useState<string | null>(null);
  const [probe, setProbe] = useState<Anbindungswerkzeug | null>(null);
  const [arbeitet, arbeite] = useArbeit();
  const setze = (neu: Partial<Verbindung>) => setV((alt) => ({ ...alt, ...neu }));
  const setzeWerkzeug = (stelle: number, neu: Partial<Anbindungswerkzeug>) =>
    setV((alt) => ({
      ...alt,
      werkzeuge: alt.werkzeuge.map((w, i) => (i === stelle ? { ...w, ...neu } : w)),
    }));
  const gibtEs = gespeichert.kennung !== "";
  const hatSchluessel = p.liste.some((e) => e.verbindung.kennung === gespeichert.kennung && e.hatSchluessel);

  /** Answers what is stored now; none when it was refused. */
  const speichere = async (): Promise<Verbindung | null> => {
    setFehler(null);
    const neu = {
      ...v,
      kennung:
        v.kennung ||
        kennungAus(
          v.name,
          p.liste.map((e) => e.verbindung.kennung),
        ),
    };
    try {
      await befehle.anbindung_speichern({
        verbindung: neu,
        schluessel: schluessel || undefined,
        schluesselLoeschen: loeschen,
      });
    } catch (e) {
      setFehler(fehlertext(e));
      return null;
    }
    // What was typed meanwhile stays.
    p.onOffen((o) => ({ v: o.v === v ? neu : { ...o.v, kennung: neu.kennung }, gespeichert: neu }));
    setSchluessel((jetzt) => (jetzt === schluessel ? "" : jetzt));
    setLoeschen(false);
    await p.onGespeichert();
    return neu;
  };
  const holeWerkzeuge = async () => {
    const da = await speichere();
    if (!da) return;
    try {
      const { werkzeuge } = await befehle.anbindung_entdecken({ kennung: da.kennung });
      setze({ werkzeuge: nimmAngebot(werkzeuge, da.werkzeuge) });
      melde(`${mehrzahl(werkzeuge.length, "Werkzeug", "Werkzeuge")} gefunden. Wähle aus und speichere.`);
    } catch (e) {
      setFehler(fehlertext(e));
    }
  };
  const verlasse = () =>
    verlasseFormular({
      was: "Verbindung",
      geaendert: Boolean(schluessel) || loeschen || JSON.stringify(v) !== JSON.stringify(gespeichert),
      speichere: async () => {
        const gut = (await speichere()) !== null;
        if (gut) p.onSchliessen();
        return gut;
      },
      verwirf: () => {
        setSchluessel("");
        p.onSchliessen();
      },
    });
  const altes = (w: Anbindungswerkzeug) => gespeichert.werkzeuge.find((g) => g.kennung === w.kennung);
  return (
    <form
      className="qd-anbindung"
      {...SICHERTASTEN}
      onKeyDown={beiEsc(verlasse)}
      onSubmit={(e) => {
        e.preventDefault();
        arbeite(async () => {
          if (await speichere()) melde(`„${v.name}“ ist gespeichert.`);
        });
      }}
    >
      <Abschnitt titel={gespeichert.name || "Neue Verbindung"}>
        <div className="qd-eingabereihe">
          <Textfeld name="Name" required maxLength={120} wert={v.name} onWert={(name) => setze({ name })} />
          <Auswahl name="Art" wert={v.art} wahl={ARTEN} onWert={(art) => setze({ art })} />
        </div>
        <Textfeld
          name={v.protokoll === "mcp" ? "Adresse des MCP-Servers" : "Basisadresse"}
          type="url"
          required={v.aktiv}
          placeholder={v.protokoll === "mcp" ? "https://suche.firma.de/mcp" : "https://crm.firma.de/api"}
          wert={v.basisUrl}
          onWert={(basisUrl) => setze({ basisUrl: basisUrl.trim() })}
        />
        {(OHNE_TLS.test(v.basisUrl) || v.httpErlaubt) && (
          <Schalter
            an={v.httpErlaubt}
            onAn={(httpErlaubt) => setze({ httpErlaubt })}
            hinweis="Schlüssel und Antworten sind dann für jeden im Netz lesbar."
          >
            Unverschlüsselte Verbindung erlauben
          </Schalter>
        )}
        <div className="qd-eingabereihe">
          <Textfeld
            name="Zugangsschlüssel"
            type="password"
            autoComplete="off"
            placeholder={hatSchluessel ? "hinterlegt" : ""}
            disabled={!v.schluesselHeader || loeschen}
            wert={schluessel}
            onWert={setSchluessel}
          />
          <Textfeld
            name="Header dafür"
            placeholder="ohne Schlüssel"
            wert={v.schluesselHeader}
            onWert={(schluesselHeader) => setze({ schluesselHeader: schluesselHeader.trim() })}
          />
        </div>
        {v.schluesselHeader && (
          <Schalter an={v.bearer} onAn={(bearer) => setze({ bearer })}>
            „Bearer“ vor den Schlüssel setzen
          </Schalter>
        )}
        {hatSchluessel && (
          <Schalter an={loeschen} onAn={setLoeschen}>
            Hinterlegten Schlüssel entfernen
          </Schalter>
        )}
        <Schalter an={v.aktiv} onAn={(aktiv) => setze({ aktiv })}>
          Der Assistent darf diese Verbindung nutzen
        </Schalter>
      </Abschnitt>
      <Abschnitt
        titel="Werkzeuge"
        text={
          v.protokoll === "mcp"
            ? "Der Server nennt seine Werkzeuge selbst. Eingeschaltet werden sie einzeln."
            : "Jedes Werkzeug ist eine Anfrage, die der Assistent mit eigenen Argumenten stellen kann."
        }
      >
        {v.werkzeuge.map((w, i) => (
          <Werkzeugfeld
            key={i}
            w={w}
            protokoll={v.protokoll}
            geaendert={Boolean(w.remoteStand && altes(w) && altes(w)?.remoteStand !== w.remoteStand)}
            onAendern={(neu) => setzeWerkzeug(i, neu)}
            onEntfernen={() => setze({ werkzeuge: v.werkzeuge.filter((_, n) => n !== i) })}
            onProbe={altes(w)?.wirkung === "lesen" ? () => setProbe(altes(w)!) : undefined}
          />
        ))}
        <div className="qd-knopfreihe">
          {v.protokoll === "mcp" ? (
            <Knopf
              symbol="arrows-clockwise"
              disabled={!v.name.trim() || !v.basisUrl}
              beschaeftigt={arbeitet}
              onClick={holeWerkzeuge}
            >
              Werkzeuge abrufen
            </Knopf>
          ) : (
            <Knopf
              symbol="plus"
              onClick={() => setze({ werkzeuge: [...v.werkzeuge, neuesWerkzeug(v.werkzeuge)] })}
            >
              Werkzeug hinzufügen
            </Knopf>
          )}
        </div>
      </Abschnitt>
      {fehler && <Leiste art="fehler">{fehler}</Leiste>}
      <div className="qd-knopfreihe qd-formularfuss">
        <Knopf onClick={verlasse}>{gibtEs ? "Zurück" : "Abbrechen"}</Knopf>
        <Knopf type="submit" art="haupt" beschaeftigt={arbeitet}>
          Speichern
        </Knopf>
      </div>
      {probe && (
        <Probe verbindung={gespeichert.kennung} werkzeug={probe} onSchliessen={() => setProbe(null)} />
      )}
    </form>
  );
}
