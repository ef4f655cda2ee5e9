import { useEffect, useState } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { mehrzahl } from "../../grund/text";
import { frage } from "../../teile/Dialog";
import { Auswahl } from "../../teile/Feld";
import { Knopf } from "../../teile/Knopf";
import { meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe, Leer, Leiste } from "../../teile/Zustand";
import type { Kontoangabe } from "../../typen";
import { abgemeldet } from "../../zustand/hinweise";
import { ladeKonten, postfaecher } from "../../zustand/postfach";
import { beiAenderung } from "../../zustand/takte";
import { meldeNeuAn } from "../start/NeuAnmelden";
import { AUFBEWAHRUNG, weiteresPostfach } from "../start/verbunden";
import { Verbinden } from "../start/Verbinden";
import { brichVerbindenAb } from "../start/verbindungslauf";
import { Abschnitt } from "../../teile/Abschnitt";
import { EigeneAdressen } from "./EigeneAdressen";
import { GeteiltesPostfach } from "./GeteiltesPostfach";
import { entferneAlle, entferneKonto } from "./kontenTaten";
import { useEinstellung } from "./useEinstellung";
import "../start/Start.css";
import "./Konten.css";

const ART: Record<string, string> = {
  graph: "Microsoft 365",
  ews: "Exchange",
  "graph-geteilt": "Microsoft 365, geteilt",
  "ews-geteilt": "Exchange, geteilt",
  "eas-geteilt": "ActiveSync, geteilt",
};

export function Konten() {
  const { konten, fehler } = useSpeicher(postfaecher);
  const neu = useSpeicher(weiteresPostfach);
  const [klage, setKlage] = useState<string | null>(null);
  // What each of them holds.
  useEffect(() => {
    void ladeKonten();
    return beiAenderung(() => void ladeKonten());
  }, []);
  // A mailbox that is connected here may keep its mail for a shorter time than the others.
  const tage = useEinstellung(
    `tage ${konten?.map((k) => k.adresse).join(" ")}`,
    befehle.aufbewahrung,
    (wert) => befehle.set_aufbewahrung({ tage: wert }),
  );
  const fremd = tage.wert !== undefined && !AUFBEWAHRUNG.some(([t]) => t === tage.wert);
  const auswahl: readonly (readonly [number, string])[] = fremd
    ? [...AUFBEWAHRUNG, [tage.wert!, `${tage.wert} Tage`]]
    : AUFBEWAHRUNG;

  const versuche = async (tu: () => Promise<void>) => {
    setKlage(null);
    try {
      await tu();
    } catch (e) {
      setKlage(fehlertext(e));
    }
  };
  return (
    <>
      <Abschnitt titel="Postfächer">
        <Fehlerleiste text={fehler} onErneut={ladeKonten} />
        {klage && <Leiste art="fehler">{klage}</Leiste>}
        {!konten && !fehler && <Gerippe zeilen={3} />}
        {konten?.length === 0 && <Leer symbol="at">Kein Postfach verbunden.</Leer>}
        {konten?.map((k) => (
          <Zeile key={k.adresse} k={k} entferne={() => versuche(() => entferneKonto(k.adresse))} />
        ))}
        <div className="qd-knopfreihe">
          <Knopf
            symbol={neu ? "x" : "plus"}
            aria-expanded={neu}
            onClick={() => {
              if (neu) brichVerbindenAb();
              weiteresPostfach.setze(!neu);
            }}
          >
            {neu ? "Abbrechen" : "Postfach verbinden"}
          </Knopf>
          {konten && konten.length > 1 && (
            <Knopf art="leise" onClick={() => versuche(entferneAlle)}>
              Alle entfernen …
            </Knopf>
          )}
        </div>
        {neu && <Verbinden />}
      </Abschnitt>
      {konten && konten.length > 0 && <GeteiltesPostfach konten={konten} />}
      <Abschnitt titel="Nachrichten auf diesem Rechner">
        <Auswahl
          name="Behalten"
          wert={tage.wert ?? 365}
          wahl={auswahl}
          disabled={tage.wert === undefined}
          onWert={(neu) => kuerze(neu).then((ja) => ja && tage.aendere(neu))}
          hinweis="Kürzer löscht ältere Nachrichten auf diesem Rechner; länger holt sie nicht zurück."
        />
      </Abschnitt>
      <EigeneAdressen konten={konten ?? []} />
    </>
  );
}

/** Asks before a shorter period deletes something. An arrow key on the list is quickly pressed. */
async function kuerze(neu: number): Promise<boolean> {
  let anzahl: number;
  try {
    anzahl = await befehle.aufbewahrung_loescht({ tage: neu });
  } catch (e) {
    meldeFehler(e);
    return false;
  }
  if (!anzahl) return true;
  const nachrichten = mehrzahl(anzahl, "Nachricht", "Nachrichten");
  const antwort = await frage({
    titel: `${nachrichten} auf diesem Rechner löschen?`,
    text: `Was älter als ${neu} Tage ist, verschwindet beim nächsten Abgleich hier und aus der Suche. Beim Anbieter bleibt es; hierher zurückholen lässt es sich nicht.`,
    ja: "Hier löschen",
    gefahr: true,
  });
  return antwort === "ja";
}

function Zeile({ k, entferne }: { k: Kontoangabe; entferne: () => Promise<void> }) {
  const istAbgemeldet = useSpeicher(abgemeldet, (alle) => alle.has(k.adresse));
  return (
    <div className="qd-konto">
      <div>
        <strong>{k.name || k.adresse}</strong>
        <wbr />
        {k.verbunden && <span className="qd-etikett">Hauptkonto</span>}
        {istAbgemeldet && <span className="qd-etikett">Anmeldung abgelaufen</span>}
        <small>
          {k.name && k.name !== k.adresse && `${k.adresse} · `}
          {ART[k.protokoll] ?? k.protokoll} · {mehrzahl(k.ordner, "Ordner", "Ordner")} ·{" "}
          {mehrzahl(k.nachrichten, "Nachricht", "Nachrichten")}
        </small>
      </div>
      {istAbgemeldet && (
        <Knopf klein art="haupt" onClick={() => meldeNeuAn(k.adresse)}>
          Neu anmelden
        </Knopf>
      )}
      <Knopf klein onClick={entferne}>
        Entfernen …
      </Knopf>
    </div>
  );
}
