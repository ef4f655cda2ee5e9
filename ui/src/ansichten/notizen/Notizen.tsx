import { useEffect, useMemo } from "react";
import { befehle } from "../../befehle";
import { liesSeite, merkeSeite } from "../../grund/seitenspeicher";
import { useSpeicher } from "../../grund/speicher";
import { useHerrenloseTasten } from "../../grund/tasten";
import { kurzzeit, useHeute } from "../../grund/zeit";
import { Auffang } from "../../teile/Auffang";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { Liste } from "../../teile/Liste";
import { Gerippe, Leer, NichtsGefunden, useVerzoegert } from "../../teile/Zustand";
import { schluessel } from "../ablage/aenderungen";
import { useBestand } from "../ablage/useBestand";
import { Bestandssuche } from "../ablage/Bestandssuche";
import { Fachknopf, Fachspalte } from "../ablage/Fachspalte";
import { Bestandskopf, Rahmen } from "../ablage/Rahmen";
import { zeilentaten } from "../ablage/zeilentaten";
import { Notizblatt } from "./Notizblatt";
import { blatt, neueNotiz, oeffne, verlasse } from "./blatt";
import { NOTIZAKTIONEN, notizordner } from "./notizaktionen";
import { mitZetteln, notizen, type Zeilennotiz } from "./notizen";
import { zettel, type Notiz } from "./zettel";
import "./Notizen.css";

/** The program lists as many of each account. */
const HOECHSTENS = 200;

const TATEN = zeilentaten(notizordner, NOTIZAKTIONEN, titelVon);

const offenerText = () => document.querySelector<HTMLElement>(".qd-notizblatt .qd-schreibfeld-text");

/** Whoever puts a note into a window of its own goes on writing in it. */
function schreibeWeiter(): void {
  const text = offenerText();
  const auswahl = getSelection();
  if (text && auswahl) {
    text.focus({ preventScroll: true });
    auswahl.selectAllChildren(text);
    auswahl.collapseToEnd();
  }
  void befehle.tasten_nehmen(); // what was typed since
}

export function Notizspalte() {
  return <Fachspalte art={notizordner} />;
}

export function Notizsuche() {
  return <Bestandssuche name="Notizen suchen" bestand={notizen} />;
}

export function Notizen({ eigenesFenster = false }) {
  useHeute(); // times of today look different tomorrow
  const { eintraege, stand, fach, gewaehlt } = useBestand(notizen);
  const offen = useSpeicher(blatt);
  const geschrieben = useSpeicher(zettel);
  useHerrenloseTasten(".qd-rahmen-liste .qd-liste");
  useEffect(() => verlasse, []);
  const gesucht = stand.treffer !== null;
  const alle = useMemo(
    () => eintraege && mitZetteln(eintraege, geschrieben, gesucht ? null : fach, !gesucht),
    [eintraege, geschrieben, fach, gesucht],
  );

  // What the folders hold, when the list is only the beginning of it.
  const je = Object.values(stand.je ?? {});
  const mehr =
    !gesucht && je.some((k) => k.eintraege.length >= HOECHSTENS)
      ? je
          .flatMap((k) => k.faecher)
          .filter((f) => !fach || (f.konto === fach.konto && f.id === fach.id))
          .reduce((summe, f) => summe + (f.anzahl ?? 0), 0)
      : 0;

  // A folder's older notes are read when it is chosen.
  const nichtDabei = useVerzoegert(mehr > 0 && alle?.length === 0);

  // The note that was open last, here or in the window that opened this one.
  useEffect(() => {
    if (!alle || blatt.lies()) return;
    const zuletzt = liesSeite<{ konto: string; id: string } | null>("notizen.offen", null);
    const da = zuletzt && alle.find((n) => schluessel(n) === schluessel(zuletzt));
    if (da) oeffne(da);
  }, [alle === undefined]);
  const steht = alle !== undefined || Boolean(stand.fehler);
  useEffect(() => {
    if (eigenesFenster && steht) setTimeout(schreibeWeiter); // the note is drawn first
  }, [eigenesFenster, steht]);
  useEffect(() => {
    if (offen) merkeSeite("notizen.offen", { konto: offen.konto, id: offen.id ?? offen.schluessel });
  }, [offen]);

  return (
    <Rahmen
      name="notizen"
      breite={[320, 240, 480]}
      offen={offen !== null}
      liste={
        <>
          <Bestandskopf
            bestand={notizen}
            titel={fach?.name ?? notizordner.alle}
            anzahl={alle && Math.max(alle.length, mehr)}
          >
            {eigenesFenster && <Fachknopf art={notizordner} />}
            {eigenesFenster && (
              <Symbolknopf symbol="note-pencil" titel="Neue Notiz (Strg+N)" onClick={() => neueNotiz()} />
            )}
          </Bestandskopf>
          {eigenesFenster && <Notizsuche />}
          {!alle ? (
            !stand.fehler && <Gerippe hoch />
          ) : alle.length ? (
            <Liste
              key={String(gesucht)}
              name="Notizen"
              eintraege={alle}
              kennung={schluessel}
              zeilenhoehe={66}
              gewaehlt={gewaehlt}
              onWahl={oeffne}
              onOeffnen={() => offenerText()?.focus()}
              {...TATEN}
              zeile={(n) => <Zeile n={n} />}
              fuss={
                (mehr > alle.length || alle.length >= HOECHSTENS) && (
                  <p className="qd-listenende">Hier stehen die neuesten. Ältere findet die Suche.</p>
                )
              }
            />
          ) : gesucht ? (
            <NichtsGefunden text={notizen.suchtext.lies()} />
          ) : mehr ? (
            nichtDabei && (
              <Leer symbol="note">
                Unter den neuesten Notizen ist keine aus diesem Ordner. Ältere findet die Suche.
              </Leer>
            )
          ) : (
            <Leer symbol="note" tat={<Knopf onClick={() => neueNotiz()}>Neue Notiz</Knopf>}>
              Keine Notizen.
            </Leer>
          )}
        </>
      }
      detail={
        offen ? (
          <Auffang key={offen.nummer} text="Diese Notiz lässt sich nicht zeigen.">
            <Notizblatt blatt={offen} />
          </Auffang>
        ) : (
          <Leer symbol="note">Keine Notiz gewählt.</Leer>
        )
      }
    />
  );
}

const ersteZeile = (text: string) => text.trimStart().split("\n", 1)[0]!;

function titelVon(n: Notiz): string {
  return n.titel.trim() || ersteZeile(n.text) || "(ohne Titel)";
}

function Zeile({ n }: { n: Zeilennotiz }) {
  const text = n.titel.trim() ? n.text : n.text.trimStart().slice(ersteZeile(n.text).length);
  return (
    <div className="qd-notiz qd-zeile-trennt">
      <span className="qd-notiz-titel">{titelVon(n)}</span>
      <span className="qd-notiz-text">
        <time>{kurzzeit(n.geaendertMs)}</time>
        <span>{text.slice(0, 200).replace(/\s+/g, " ").trim()}</span>
        {n.haengt && (
          <span role="img" aria-label="noch nicht gespeichert" title="Noch nicht gespeichert">
            <Ikone name="warning-circle" />
          </span>
        )}
        {n.nurHier && (
          <span role="img" aria-label="nur auf diesem Rechner" title="nur auf diesem Rechner">
            <Ikone name="laptop" />
          </span>
        )}
      </span>
    </div>
  );
}
