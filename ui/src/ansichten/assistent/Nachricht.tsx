import { memo, type ReactNode } from "react";
import { klassen } from "../../grund/text";
import { vollesDatum } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import type { Chatnachricht } from "../../typenAssistent";
import { Antwort, Weblink } from "./Antwort";
import { bloecke } from "./bloecke";
import { Freigabekarte } from "./Freigabekarte";
import { liesFreigabe } from "./freigabe";
import { Getanes } from "./Getanes";
import { sendeVorschlag } from "./gespraech";
import { liesQuellen } from "./quellen";
import { vomProgramm } from "./Vomprogramm";
import { useWachsend } from "./wachsend";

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

/** What is said on the way is small print: cards and the like belong to answers. */
const nurText = (antwort: string) =>
  bloecke(antwort)
    .flatMap((b) => (b.art === "text" ? b.text.trim() : []))
    .join("\n");

/** The number of the answer that is being written. The program's own begin with 1. */
export const ENTSTEHT = 0;

function Modellantwort({ nachricht: n, letzte }: { nachricht: Chatnachricht; letzte: boolean }) {
  const text = useWachsend(n.text);
  const fertig = n.id !== ENTSTEHT && text === n.text;
  return <Antwort text={text} entsteht={!fertig} onSatz={letzte && fertig ? sendeVorschlag : undefined} />;
}

const ROLLEN: Record<Chatnachricht["rolle"], (n: Chatnachricht, letzte: boolean) => ReactNode> = {
  nutzer: (n) => <div className="qd-frage">{n.text}</div>,
  assistent: (n, letzte) => vomProgramm(n) ?? <Modellantwort nachricht={n} letzte={letzte} />,
  fortschritt: (n) => <p className="qd-schritt">{nurText(n.text)}</p>,
  aktion: (n) => <Getanes text={n.text} />,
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
    <article
      className={klassen("qd-beitrag", `qd-beitrag-${n.rolle}`)}
      title={n.zeit ? vollesDatum(n.zeit) : undefined}
      aria-busy={n.id === ENTSTEHT || undefined}
    >
      {ROLLEN[n.rolle]?.(n, letzte) ?? <p className="qd-schritt">{n.text}</p>}
    </article>
  );
});
