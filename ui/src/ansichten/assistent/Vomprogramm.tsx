// What the program itself says in the conversation, in its own fixed words.

import type { ReactNode } from "react";
import { useSpeicher } from "../../grund/speicher";
import { Ikone } from "../../teile/Ikone";
import type { Chatnachricht } from "../../typenAssistent";
import { istObjekt, liesJson } from "./bloecke";
import { kartenname, liesFreigabe } from "./freigabe";
import { Freigabekarte } from "./Freigabekarte";
import { chat } from "./gespraech";
import { werkzeugname } from "./werkzeuge";

/** What the buttons of an approval say in the user's name. */
const ENTSCHEIDUNG = /^Freigabe \d+: (?:ja bitte senden|nein|neu vorbereiten)$/;
/** What the program answers to it. The card itself says that, too. */
const BESTAETIGUNG =
  /^(?:Freigabe \d+: (?:Bestätigt|Abgelehnt)\. |Aktion abgelehnt; sie wird nicht ausgeführt\.$|Freigegebene Aktion ausgeführt: )/;

export const istEntscheidung = (text: string) => ENTSCHEIDUNG.test(text);

/** The card tells how it was decided and what came of it. */
export function sagtNeues(n: Chatnachricht): boolean {
  return n.vomModell || !(n.rolle === "assistent" ? BESTAETIGUNG : ENTSCHEIDUNG).test(n.text);
}

/** What the program says in the assistant's place when a job has ended early. */
const ABBRUCH = /^Auftrag \d+: (.+)$/s;
const UNTERBROCHEN = "Eine Arbeit wurde beim Beenden unterbrochen.";
const GESTOPPT = "Die Aufträge dieses Gesprächs sind gestoppt.";

/** The sentence in the JSON that a model's server answers with. */
function ohneJson(text: string): string {
  const anfang = text.indexOf("{");
  const json = anfang < 0 ? undefined : liesJson(text.slice(anfang));
  const fehler = istObjekt(json) && istObjekt(json.error) ? json.error.message : undefined;
  const satz = typeof fehler === "string" ? text.slice(0, anfang) + fehler : text;
  return satz.replace(/^[a-z]+(?:\.\w+)+(?=: )/, werkzeugname);
}

/** After a restart: the changes that nobody knows the outcome of. Those with an approval have their card already. */
function Unterbrochen({ nachricht: n }: { nachricht: Chatnachricht }) {
  const { stand, nachrichten } = useSpeicher(chat);
  const davor = nachrichten.findLast((m) => m.id < n.id && m.text.startsWith(UNTERBROCHEN))?.zeit ?? 0;
  const unklare = stand?.aktionen.filter(
    (a) =>
      a.status === "ausgang_unbekannt" &&
      a.zeit >= davor &&
      a.zeit <= n.zeit &&
      !nachrichten.some((m) => m.rolle === "freigabe" && liesFreigabe(m.text)?.id === a.id),
  );
  return (
    <>
      <p className="qd-schritt">{n.text}</p>
      {unklare?.map((a) => (
        <Freigabekarte key={a.id} freigabe={a} />
      ))}
    </>
  );
}

/** A "ja" or "nein" that may mean several cards. */
const WELCHE = /^Bitte nenne die Freigabenummer.* Offen: ([\d, ]+)$/s;

function Welche({ nummern }: { nummern: number[] }) {
  const nachrichten = useSpeicher(chat, (c) => c.nachrichten);
  const karten = nachrichten.flatMap((n) => (n.rolle === "freigabe" ? (liesFreigabe(n.text) ?? []) : []));
  return (
    <div className="qd-antwort">
      <p>Hier warten mehrere Freigaben. Welche meinst du?</p>
      <ul>
        {karten
          .filter((f) => nummern.includes(f.id))
          .map((f) => (
            <li key={f.id}>
              Freigabe {f.id}: {kartenname(f)}
            </li>
          ))}
      </ul>
      <p>
        Nenne die Nummer, etwa „Freigabe {nummern[0]}: ja“, oder nimm die Schaltflächen. Noch ist nichts
        freigegeben.
      </p>
    </div>
  );
}

/** Null: the words of the assistant itself. */
export function vomProgramm(n: Chatnachricht): ReactNode {
  const { text } = n;
  if (n.vomModell) return null;
  if (text.startsWith(UNTERBROCHEN)) return <Unterbrochen nachricht={n} />;
  const fehler = ABBRUCH.exec(text)?.[1];
  if (fehler)
    return (
      <p className="qd-chatfehler">
        <Ikone name="warning-circle" />
        <span>{ohneJson(fehler)}</span>
      </p>
    );
  const offene = WELCHE.exec(text)?.[1];
  if (offene) return <Welche nummern={offene.split(", ").map(Number)} />;
  if (text.startsWith(GESTOPPT))
    return (
      <p className="qd-schritt" title={text}>
        {["Gestoppt.", ...text.split("\n\n").slice(1)].join(" ")}
      </p>
    );
  return null;
}
