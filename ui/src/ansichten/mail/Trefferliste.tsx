import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { menueAus, tasteAus } from "../../grund/aktionen";
import { oeffneNachricht } from "../../grund/fenster";
import { useSpeicher } from "../../grund/speicher";
import { klassen, mehrzahl, zahl } from "../../grund/text";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import { Knopf } from "../../teile/Knopf";
import { Liste } from "../../teile/Liste";
import { melde } from "../../teile/Meldungen";
import { zeigeMenue } from "../../teile/Menue";
import { Fehlerleiste, Ladebalken, Leer, Leiste } from "../../teile/Zustand";
import type { Suchergebnis, Treffer } from "../../typen";
import { detail } from "../lesen/detail";
import { offen } from "./liste";
import { NACHRICHTAKTIONEN, type Zeilenpost } from "./nachrichtaktionen";
import { schliesseSuche, suche, sucheJetzt, treffstellen } from "./suche";
import { ziehe } from "./ziehen";
import "./Trefferliste.css";

export function Trefferliste() {
  const { ergebnis, fehler, laedt } = useSpeicher(suche);
  const gewaehlt = useSpeicher(offen);
  const treffer = ergebnis?.treffer ?? [];
  const hinweis = ergebnis && nebenbei(ergebnis);
  return (
    <>
      <header className="qd-listenkopf">
        <h1>Suche</h1>
        <span>{ergebnis && `${zahl(treffer.length)} von ${zahl(ergebnis.gesamt)}`}</span>
        <Knopf klein art="leise" onClick={schliesseSuche}>
          Beenden
        </Knopf>
      </header>
      <Ladebalken an={laedt} />
      <Fehlerleiste text={fehler} onErneut={sucheJetzt} />
      {hinweis && <Leiste>{hinweis}</Leiste>}
      {ergebnis && !treffer.length && <Leer symbol="magnifying-glass">Nichts gefunden.</Leer>}
      {treffer.length > 0 && (
        <Liste
          name="Treffer"
          eintraege={treffer}
          kennung={(t) => `${t.konto}/${t.id}`}
          zeilenhoehe={78}
          gewaehlt={gewaehlt && `${gewaehlt.konto}/${gewaehlt.id}`}
          onWahl={(t) => offen.setze({ id: t.id, konto: t.konto })}
          onOeffnen={(t) => oeffneNachricht(t.id, t.konto, t.subject)}
          onMenue={(e, t) =>
            zeigeMenue(
              e,
              ganz(t).then((post) => post && menueAus(NACHRICHTAKTIONEN, post)),
            )
          }
          onTaste={(e, t) => {
            // The chosen hit is the open message, unless it is still on its way.
            const { id, wert } = detail.lies();
            if (wert && id === t.id) tasteAus(e, NACHRICHTAKTIONEN, { ...wert, ...t });
          }}
          onZiehen={(e, t) => ziehe(e, { art: "nachricht", post: t }, t.subject || "(ohne Betreff)")}
          zeile={(t) => <Zeile t={t} />}
        />
      )}
    </>
  );
}

/** A hit knows less of its message than the menu needs. */
async function ganz(t: Treffer): Promise<Zeilenpost | null> {
  try {
    const n = await befehle.message({ id: t.id, konto: t.konto });
    if (n) return { ...n, konto: t.konto, ordner: n.folder };
    melde("Die Nachricht liegt hier nicht mehr.", "fehler");
  } catch (e) {
    melde(fehlertext(e), "fehler");
  }
  return null;
}

function nebenbei(e: Suchergebnis): string | null {
  const saetze = [];
  if (e.aufbauOffen > 0) {
    const fehlen = e.aufbauOffen === 1 ? "fehlt" : "fehlen";
    saetze.push(
      `Der Suchindex entsteht noch — ${mehrzahl(e.aufbauOffen, "Nachricht", "Nachrichten")} ${fehlen}.`,
    );
  }
  if (e.bedeutung === "besetzt") saetze.push("Die Suche nach Bedeutung war gerade nicht möglich.");
  if (e.bedeutung === "fehler" && e.klage) saetze.push(e.klage);
  return saetze.length ? saetze.join("\n") : null;
}

function Zeile({ t }: { t: Treffer }) {
  const wo = t.quelle === "bedeutung" ? `Dem Sinn nach · ${t.ordnerName}` : t.ordnerName;
  return (
    <div className={klassen("qd-treffer", !t.gelesen && "qd-ungelesen")}>
      <div className="qd-post-kopf">
        <span className="qd-post-wer">{t.fromLabel}</span>
        {t.hatAnhang && <Ikone name="paperclip" />}
        <time title={vollesDatum(t.receivedAt)}>{kurzzeit(t.receivedAt)}</time>
      </div>
      <div className="qd-post-betreff">
        <span>{t.subject || "(ohne Betreff)"}</span>
        <small title={wo}>{wo}</small>
      </div>
      <div className="qd-treffer-stelle">
        {treffstellen(t.ausschnitt).map((teil, i) => (i % 2 ? <mark key={i}>{teil}</mark> : teil))}
      </div>
    </div>
  );
}
