import { useEffect } from "react";
import { oeffneNachricht } from "../../grund/fenster";
import { menueAus, tasteAus } from "../../grund/aktionen";
import { useSpeicher } from "../../grund/speicher";
import { initialen, klassen, zahl } from "../../grund/text";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { Ikone } from "../../teile/Ikone";
import { Liste } from "../../teile/Liste";
import { zeigeMenue } from "../../teile/Menue";
import { Scheibe } from "../../teile/Scheibe";
import { Fehlerleiste, Gerippe, Ladebalken, Leer } from "../../teile/Zustand";
import type { Antwortart, Nachricht, Rolle } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { adresseVon, nameVon, namenVon, zerlege } from "../verfassen/empfaenger";
import { Kategoriemarken } from "./Kategorien";
import { ladeKategorien } from "./kategorienliste";
import { ladeListe, liste, offen } from "./liste";
import { antworte, NACHRICHTAKTIONEN, type Zeilenpost } from "./nachrichtaktionen";
import { sucheSpamfilter } from "./spamfilter";
import { ziehe } from "./ziehen";
import "./Nachrichtenliste.css";

const HOECHSTENS = 10_000;
const ZEILENHOEHE = 74;

const VOR_DEM_ABGLEICH = "Die Nachrichten kommen mit dem ersten Abgleich.";

const ANTWORT: Record<Antwortart, [ikone: string, titel: string]> = {
  geantwortet: ["arrow-bend-up-left", "Beantwortet"],
  allen: ["arrow-bend-double-up-left", "Allen geantwortet"],
  weitergeleitet: ["arrow-bend-up-right", "Weitergeleitet"],
};

export function Nachrichtenliste() {
  const l = useSpeicher(liste);
  const gewaehlt = useSpeicher(offen);
  const ordner = useSpeicher(postfaecher, (p) =>
    l ? p.ordner[l.konto]?.find((o) => o.id === l.ordner) : undefined,
  );
  const ohneOrdner = useSpeicher(postfaecher, (p) => p.aktuell !== null && p.ordner[p.aktuell]?.length === 0);
  const ohneNachrichten = useSpeicher(
    postfaecher,
    (p) => l !== null && (p.ordner[l.konto]?.every((o) => o.total === 0) ?? false),
  );

  useEffect(() => {
    void ladeKategorien();
    void sucheSpamfilter();
  }, []);

  if (!l && ohneOrdner) return <Leer symbol="tray">{VOR_DEM_ABGLEICH}</Leer>;
  if (!l) return <Gerippe zeilen={10} hoch />;
  const post = (n: Nachricht): Zeilenpost => ({ ...n, konto: l.konto, ordner: l.ordner });
  const entwuerfe = ordner?.role === "drafts";
  const waehle = (n: Nachricht) => offen.setze({ id: n.id, konto: l.konto });
  const oeffne = (n: Nachricht) => {
    if (entwuerfe) antworte(post(n), "entwurf");
    else oeffneNachricht(n.id, l.konto, n.subject);
  };
  return (
    <>
      <header className="qd-listenkopf">
        <h1 title={ordner?.name}>{ordner?.name ?? "Nachrichten"}</h1>
        <span>
          {[ordner?.unread && `${zahl(ordner.unread)} ungelesen`, l.zeilen && zahl(l.zeilen.length)]
            .filter(Boolean)
            .join(" · ")}
        </span>
      </header>
      <Ladebalken an={l.laedt && Boolean(l.zeilen)} />
      <Fehlerleiste text={l.fehler} onErneut={ladeListe} />
      {!l.zeilen && l.laedt && <Gerippe key={l.ordner} zeilen={10} hoch />}
      {l.zeilen?.length === 0 && (
        <Leer symbol="tray">{ohneNachrichten ? VOR_DEM_ABGLEICH : leerText(ordner?.role)}</Leer>
      )}
      {l.zeilen && l.zeilen.length > 0 && (
        <Liste
          key={`${l.konto}/${l.ordner}`}
          name={`Nachrichten in ${ordner?.name ?? "diesem Ordner"}`}
          eintraege={l.zeilen}
          kennung={(n) => n.id}
          zeilenhoehe={ZEILENHOEHE}
          gewaehlt={gewaehlt?.konto === l.konto ? gewaehlt.id : null}
          onWahl={waehle}
          onOeffnen={oeffne}
          onMenue={(e, n) => zeigeMenue(e, menueAus(NACHRICHTAKTIONEN, post(n)))}
          onTaste={(e, n) => tasteAus(e, NACHRICHTAKTIONEN, post(n))}
          onZiehen={(e, n) => ziehe(e, { art: "nachricht", post: post(n) }, n.subject || "(ohne Betreff)")}
          zeile={(n) => (
            <Zeile
              n={n}
              anWen={ordner?.role === "sent" || entwuerfe}
              vermerkt={l.vermerkt.has(n.id)}
              eingeschaetzt={l.eingeschaetzt.has(n.id)}
            />
          )}
          fuss={
            l.zeilen.length === HOECHSTENS && (
              <p className="qd-listenende">Hier stehen die neuesten 10.000 Nachrichten.</p>
            )
          }
        />
      )}
    </>
  );
}

function leerText(rolle: Rolle | undefined): string {
  if (rolle === "inbox") return "Keine Nachrichten. Alles erledigt.";
  if (rolle === "trash") return "Der Papierkorb ist leer.";
  if (rolle === "junk") return "Kein Spam.";
  if (rolle === "drafts") return "Keine Entwürfe.";
  return "Keine Nachrichten in diesem Ordner.";
}

interface ZeilenEigenschaften {
  n: Nachricht;
  /** Own messages are known by whom they went to. */
  anWen: boolean;
  vermerkt: boolean;
  eingeschaetzt: boolean;
}

function Zeile({ n, anWen, vermerkt, eingeschaetzt }: ZeilenEigenschaften) {
  const antwort = n.antwort ? ANTWORT[n.antwort] : null;
  const erster = anWen ? (zerlege(n.an)[0] ?? "") : "";
  return (
    <div className={klassen("qd-post", !n.isRead && "qd-ungelesen")}>
      {anWen ? (
        <Scheibe kuerzel={initialen(nameVon(erster))} name={adresseVon(erster)} />
      ) : (
        <Scheibe kuerzel={n.initials} name={n.fromEmail || n.fromLabel} />
      )}
      <div className="qd-post-text">
        <div className="qd-post-kopf">
          <span className="qd-post-wer">{anWen ? namenVon(n.an) || "(ohne Empfänger)" : n.fromLabel}</span>
          {antwort && <Marke ikone={antwort[0]} titel={antwort[1]} />}
          {vermerkt && <Marke ikone="pencil-simple" titel="Antwort vorbereitet" />}
          {eingeschaetzt && <Marke ikone="sparkle" titel="Vom Assistenten eingeschätzt" />}
          {n.hasAttachments && <Marke ikone="paperclip" titel="Mit Anhang" />}
          {n.isFlagged && <Marke ikone="flag" titel="Merker" gefuellt />}
          <time title={vollesDatum(n.receivedAt)}>{kurzzeit(n.receivedAt)}</time>
        </div>
        <div className="qd-post-betreff">
          {n.anlass && (
            <Marke
              ikone={n.anlass.art === "termin" ? "calendar-blank" : "check-square"}
              titel={n.anlass.art === "termin" ? "Termin" : "Aufgabe"}
            />
          )}
          <span>{n.subject || "(ohne Betreff)"}</span>
        </div>
        <div className="qd-post-vorschau">
          <Kategoriemarken namen={n.kategorien} />
          <span>{n.preview}</span>
        </div>
      </div>
    </div>
  );
}

function Marke({ ikone, titel, gefuellt }: { ikone: string; titel: string; gefuellt?: boolean }) {
  return (
    <span
      className={klassen("qd-marke", gefuellt && "qd-marke-voll")}
      role="img"
      aria-label={titel}
      title={titel}
    >
      <Ikone name={ikone} gefuellt={gefuellt} />
    </span>
  );
}
