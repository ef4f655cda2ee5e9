import { useMemo } from "react";
import { befehle } from "../../befehle";
import { erklaere } from "../../grund/gruende";
import { useSpeicher } from "../../grund/speicher";
import { mehrzahl, zahl } from "../../grund/text";
import { menueAus, tasteAus, type Aktionen } from "../../teile/aktionen";
import { oeffneNachricht } from "../../teile/fenster";
import { Knopf } from "../../teile/Knopf";
import { Liste } from "../../teile/Liste";
import { Listenkopf } from "../../teile/Listenkopf";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { zeigeMenue } from "../../teile/Menue";
import { Fehlerleiste, Ladebalken, Leer, Leiste, NichtsGefunden } from "../../teile/Zustand";
import type { Suchbereich, Suchergebnis, Treffer } from "../../typen";
import { useNamen } from "../../zustand/namen";
import { postfaecher } from "../../zustand/postfach";
import { ziehe } from "../baum/ziehen";
import { NACHRICHTAKTIONEN, type Zeilenpost } from "../lesen/nachrichtaktionen";
import { detail, halteBereit } from "../post/detail";
import { offen } from "../post/stand";
import { aendereSuche, schliesseSuche, suche, sucheJetzt, treffstellen } from "../post/suche";
import { absenderZeile, empfaengerZeile, GRUPPENHOEHE, Marke, Postzeile, useZeilenhoehe } from "./Postzeile";
import "./Trefferliste.css";

export function Trefferliste() {
  const { ergebnis, fehler, laedt, text, bereich } = useSpeicher(suche);
  const gewaehlt = useSpeicher(offen);
  const treffer = ergebnis?.treffer ?? [];
  const hoehe = useZeilenhoehe();
  const eintraege = useMemo(() => mitGruppen(ergebnis?.treffer ?? []), [ergebnis]);
  const hinweis = ergebnis && nebenbei(ergebnis);
  const verwandte = treffer.filter((t) => t.quelle === "bedeutung").length;
  return (
    <>
      <Listenkopf
        titel="Suche"
        anzahl={ergebnis && anzahl(treffer.length - verwandte, ergebnis.gesamt - verwandte)}
      >
        <Knopf klein art="leise" onClick={schliesseSuche}>
          Beenden
        </Knopf>
      </Listenkopf>
      <Ladebalken an={laedt} />
      <Fehlerleiste text={fehler} onErneut={sucheJetzt} />
      {hinweis && <Leiste>{hinweis}</Leiste>}
      {ergebnis && !treffer.length && !laedt && <Nichts text={text.trim()} bereich={bereich} />}
      {verwandte > 0 && verwandte === treffer.length && (
        <p className="qd-kein-treffer">Kein Treffer für „{text.trim()}“.</p>
      )}
      {treffer.length > 0 && (
        <Liste
          name="Treffer"
          eintraege={eintraege}
          kennung={(e) => ("gruppe" in e ? e.gruppe : `${e.konto}/${e.id}`)}
          zeilenhoehe={hoehe}
          istUeberschrift={(e) => "gruppe" in e}
          ueberschrifthoehe={GRUPPENHOEHE}
          gewaehlt={gewaehlt && `${gewaehlt.konto}/${gewaehlt.id}`}
          onAbsehbar={(t) => "id" in t && void halteBereit(t.id, t.konto)}
          onWahl={(t) => "id" in t && offen.setze({ id: t.id, konto: t.konto })}
          onOeffnen={(t) => "id" in t && oeffneNachricht(t.id, t.konto, t.subject)}
          onMenue={(e, t) =>
            "id" in t &&
            zeigeMenue(
              e,
              ganz(t).then((post) => post && menueAus(NACHRICHTAKTIONEN, post)),
            )
          }
          onTaste={(e, t) => {
            if (!("id" in t)) return;
            const { id, wert } = detail.lies();
            if (wert && id === t.id) tasteAus(e, NACHRICHTAKTIONEN, { ...wert, ...t });
            else tasteAus(e, TATEN_AM_TREFFER, t);
          }}
          onZiehen={(e, t) =>
            "id" in t && ziehe(e, { art: "nachricht", post: t }, t.subject || "(ohne Betreff)")
          }
          zeile={(t) => ("gruppe" in t ? <div className="qd-listengruppe">{t.gruppe}</div> : <Zeile t={t} />)}
        />
      )}
    </>
  );
}

function anzahl(hier: number, gesamt: number): string {
  if (hier < gesamt) return `${zahl(hier)} von ${zahl(gesamt)} Treffern`;
  return hier ? mehrzahl(hier, "Treffer", "Treffer") : "";
}

function Nichts({ text, bereich }: { text: string; bereich: Suchbereich }) {
  if (!text)
    return (
      <Leer symbol="magnifying-glass">Bitte ein Suchwort eingeben. Die Filter allein finden nichts.</Leer>
    );
  return (
    <NichtsGefunden
      text={text}
      ohne="Gelöschte Elemente und Junk-E-Mail werden nicht durchsucht."
      tat={
        bereich !== "alles" && (
          <Knopf onClick={() => aendereSuche({ bereich: "alles" })}>In allen Postfächern suchen</Knopf>
        )
      }
    />
  );
}

/** What only means the same stands below what holds the words. */
function mitGruppen(treffer: readonly Treffer[]): (Treffer | { gruppe: string })[] {
  const verwandt = treffer.filter((t) => t.quelle === "bedeutung");
  if (!verwandt.length) return [...treffer];
  return [...treffer.filter((t) => t.quelle !== "bedeutung"), { gruppe: "Dem Sinn nach" }, ...verwandt];
}

/** What a hit knows enough for. */
const SOFORT = new Set(["antworten", "allen", "weiterleiten", "verschieben", "archivieren", "loeschen"]);

/** The chosen hit is the open message, unless that is still on its way: keys don't wait for it where they needn't. */
const TATEN_AM_TREFFER: Aktionen<Treffer> = NACHRICHTAKTIONEN.map((a) => {
  if (a === "trenner") return a;
  const alsPost = (t: Treffer): Zeilenpost => ({ ...t, isRead: t.gelesen, isFlagged: false, kategorien: [] });
  return {
    ...a,
    text: "",
    symbol: "",
    geht: (t) => a.geht?.(alsPost(t)) ?? true,
    hindernis: (t) => a.hindernis?.(alsPost(t)) ?? null,
    tu: async (t) => {
      const post = SOFORT.has(a.name) ? alsPost(t) : await ganz(t);
      return post && a.tu(post);
    },
  };
});

/** A hit knows less of its message than the menu needs. */
async function ganz(t: Treffer): Promise<Zeilenpost | null> {
  try {
    const n = await befehle.message({ id: t.id, konto: t.konto });
    if (n) return { ...n, konto: t.konto, ordner: n.folder };
    melde("Die Nachricht liegt hier nicht mehr.", "fehler");
  } catch (e) {
    meldeFehler(e);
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
  if (e.bedeutung === "fehler" && e.klage) {
    const { satz, einzelheiten } = erklaere(e.klage);
    saetze.push(einzelheiten ? `Die Suche nach Bedeutung ging nicht. ${satz}` : satz);
  }
  return saetze.length ? saetze.join("\n") : null;
}

function Zeile({ t }: { t: Treffer }) {
  const namen = useNamen();
  const eigene = useSpeicher(postfaecher, (p) =>
    /^(sent|drafts)$/.test(p.ordner[t.konto]?.find((o) => o.id === t.ordner)?.role ?? ""),
  );
  const postfach = useSpeicher(suche, (s) => s.bereich === "alles") && t.konto;
  const ort = [postfach, t.ordnerName].filter(Boolean).join(" · ");
  const wer = eigene ? empfaengerZeile(t.an, namen) : absenderZeile(t);
  // Between mail of others, a name alone would be taken for the sender.
  if (eigene) wer.wer = `An ${wer.wer}`;
  return (
    <Postzeile
      {...wer}
      zeit={t.receivedAt}
      gelesen={t.gelesen}
      betreff={t.subject}
      anlass={t.anlass}
      marken={t.hatAnhang && <Marke ikone="paperclip" titel="Mit Anhang" />}
      vorschau={
        <>
          {ort && (
            <span className="qd-treffer-ort" title={ort}>
              {ort}
            </span>
          )}
          <span>
            {treffstellen(t.ausschnitt).map((teil, i) => (i % 2 ? <mark key={i}>{teil}</mark> : teil))}
          </span>
        </>
      }
    />
  );
}
