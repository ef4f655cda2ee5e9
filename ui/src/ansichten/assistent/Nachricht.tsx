import { memo, type ReactNode } from "react";
import { klassen } from "../../grund/text";
import { vollesDatum } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import type { Chatnachricht } from "../../typenAssistent";
import { Antwort, Weblink } from "./Antwort";
import { Freigabekarte } from "./Freigabekarte";
import { istObjekt, liesJson } from "./bloecke";
import { liesFreigabe } from "./freigabe";
import { sende } from "./gespraech";
import { liesQuellen } from "./quellen";
import { werkzeugname } from "./werkzeuge";

function Quellen({ text }: { text: string }) {
  const q = liesQuellen(text);
  if (!q) return <p className="qd-schritt">{text}</p>;
  if (!q.quellen.length) return null;
  return (
    <section className="qd-quellen">
      <h4>Quellen{q.anbindung && ` · ${q.anbindung}`}</h4>
      <ol>
        {q.quellen.map((e, i) => (
          <li key={i}>
            {e.url ? <Weblink ziel={e.url} text={e.titel} /> : e.titel}
            {e.stelle && <small>{e.stelle}</small>}
          </li>
        ))}
      </ol>
    </section>
  );
}

/** What the program reports after an approved action: the tool and its answer as JSON. */
const BERICHT = /^Freigegebene Aktion ausgeführt: (\S+)\. Ergebnis: (.+)$/s;

function Bericht({ werkzeug, ergebnis }: { werkzeug: string; ergebnis: string }) {
  return (
    <details className="qd-schritte">
      <summary>{werkzeugname(werkzeug)}: ausgeführt</summary>
      <p className="qd-schritt">{ergebnis}</p>
    </details>
  );
}

/** What the buttons of an approval say in the user's name. */
const ENTSCHEIDUNG = /^Freigabe \d+: (?:(ja bitte senden)|nein)$/;
/** What the program answers to it. The card itself says that, too. */
const BESTAETIGUNG =
  /^(?:Freigabe \d+: (?:Bestätigt|Abgelehnt)\. |Aktion abgelehnt; sie wird nicht ausgeführt\.$)/;

export function sagtNeues(n: Chatnachricht): boolean {
  return n.rolle !== "assistent" || !BESTAETIGUNG.test(n.text);
}

export function Frage({ text }: { text: string }) {
  const entscheidung = ENTSCHEIDUNG.exec(text);
  if (!entscheidung) return <div className="qd-frage">{text}</div>;
  return <p className="qd-schritt">{entscheidung[1] ? "Freigegeben" : "Abgelehnt"}</p>;
}

/** What the program says in the assistant's place when a job has ended early. */
const ABBRUCH = /^Auftrag \d+: (.+)$/s;
const GESTOPPT = "Die Aufträge dieses Gesprächs sind gestoppt.";

/** The sentence in the JSON that a model's server answers with. */
function ohneJson(text: string): string {
  const anfang = text.indexOf("{");
  const json = anfang < 0 ? undefined : liesJson(text.slice(anfang));
  const fehler = istObjekt(json) && istObjekt(json.error) ? json.error.message : undefined;
  return typeof fehler === "string" ? text.slice(0, anfang) + fehler : text;
}

function vomProgramm(text: string): ReactNode {
  const fehler = ABBRUCH.exec(text)?.[1];
  if (fehler)
    return (
      <p className="qd-chatfehler">
        <Ikone name="warning-circle" />
        <span>{ohneJson(fehler)}</span>
      </p>
    );
  if (text.startsWith(GESTOPPT))
    return (
      <p className="qd-schritt" title={text}>
        Gestoppt.
      </p>
    );
  const [, werkzeug, ergebnis] = BERICHT.exec(text) ?? [];
  return werkzeug && ergebnis ? <Bericht werkzeug={werkzeug} ergebnis={ergebnis} /> : null;
}

const ROLLEN: Record<Chatnachricht["rolle"], (n: Chatnachricht, letzte: boolean) => ReactNode> = {
  nutzer: (n) => <Frage text={n.text} />,
  assistent: (n, letzte) =>
    vomProgramm(n.text) ?? <Antwort text={n.text} onSatz={letzte ? sende : undefined} />,
  fortschritt: (n) => <p className="qd-schritt">{n.text}</p>,
  zusammenfassung: (n) => (
    <details className="qd-zusammenfassung">
      <summary>
        <Ikone name="arrows-in-line-vertical" />
        Bisheriges zusammengefasst
      </summary>
      <Antwort text={n.text} />
    </details>
  ),
  quellen: (n) => <Quellen text={n.text} />,
  freigabe: (n) => {
    const f = liesFreigabe(n.text);
    return f ? <Freigabekarte freigabe={f} /> : <p className="qd-schritt">{n.text}</p>;
  },
};

export const Nachricht = memo(function Nachricht({
  nachricht: n,
  letzte,
}: {
  nachricht: Chatnachricht;
  /** Only the last answer offers sentences to go on with. */
  letzte: boolean;
}) {
  return (
    <article className={klassen("qd-beitrag", `qd-beitrag-${n.rolle}`)} title={vollesDatum(n.zeit)}>
      {ROLLEN[n.rolle]?.(n, letzte) ?? <p className="qd-schritt">{n.text}</p>}
    </article>
  );
});
