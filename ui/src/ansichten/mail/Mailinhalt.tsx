import { useEffect, useRef, type KeyboardEvent } from "react";
import { erstDasBild } from "../../grund/bild";
import { holeListe } from "../../grund/platz";
import { useSpeicher } from "../../grund/speicher";
import { useHerrenloseTasten } from "../../grund/tasten";
import { tasteAus } from "../../teile/aktionen";
import { Flaeche } from "../../teile/Flaeche";
import { Symbolknopf } from "../../teile/Knopf";
import { Ladebalken, Leer } from "../../teile/Zustand";
import { Teiler, useBreite } from "../../teile/Teiler";
import { beiAenderung } from "../../zustand/takte";
import { postfaecher } from "../../zustand/postfach";
import { detail, ladeDetailNach, oeffneDetail } from "../post/detail";
import { Lesebereich } from "../lesen/Lesebereich";
import { NACHRICHTAKTIONEN } from "../lesen/nachrichtaktionen";
import { Start } from "../start/Start";
import { setzeGelesen } from "../post/aendern";
import { ladeListe, listeVeraltet } from "../post/liste";
import { offen, type Bezug } from "../post/stand";
import { Nachrichtdialoge } from "../lesen/Nachrichtdialoge";
import { Nachrichtenliste } from "./Nachrichtenliste";
import { nimmAngeboteAn } from "../post/rueckgaengig";
import { Rueckgaengigleiste } from "./Rueckgaengigleiste";
import { schliesseSuche, suche } from "../post/suche";
import { Trefferliste } from "./Trefferliste";
import "./Mailinhalt.css";

export function Mailinhalt() {
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const sucht = useSpeicher(suche, (s) => s.ergebnis !== null || s.fehler !== null);
  const suchtNoch = useSpeicher(suche, (s) => s.laedt);
  const bezug = useSpeicher(offen);
  const zuletzt = useRef(-Infinity);
  const geoeffnet = useRef<Bezug | null>(null);
  const [breite, setBreite] = useBreite("ansicht.liste", 392, 300, 640);

  useEffect(() => {
    const lade = (verpasst = false) => {
      void ladeListe();
      const gezeigt = offen.lies();
      // Another one may have been chosen meanwhile, and is opened in a moment.
      const folge = (neu: Bezug | null) => void (offen.lies() === gezeigt && offen.setze(neu));
      if (geoeffnet.current === gezeigt) void ladeDetailNach(folge, verpasst);
    };
    if (listeVeraltet()) void erstDasBild().then(() => lade(true));
    return beiAenderung(lade);
  }, []);
  useEffect(nimmAngeboteAn, []);
  useHerrenloseTasten(".qd-mail-liste .qd-liste");
  useEffect(() => {
    if (!bezug) {
      detail.setze({ id: "", konto: "", fehler: null });
      return;
    }
    // The view has come back with it.
    if (geoeffnet.current === bezug && detail.lies().wert) return;
    // Whoever holds an arrow key passes messages by: neither fetch nor mark them.
    const eilig = performance.now() - zuletzt.current < 150;
    zuletzt.current = performance.now();
    const oeffne = () => {
      geoeffnet.current = bezug;
      void oeffneDetail(bezug.id, bezug.konto, (id) => void setzeGelesen({ ...bezug, id }, true));
    };
    if (!eilig) return oeffne();
    const uhr = setTimeout(oeffne, 150);
    return () => clearTimeout(uhr);
  }, [bezug]);

  if (konten?.length === 0) return <Start />;
  return (
    <>
      <div
        className="qd-mail-liste"
        style={{ width: breite }}
        onKeyDown={(e) => {
          // The keys that nobody else wants come here, also while the list is hidden.
          if (!e.currentTarget.offsetParent) zurueckZurListe(e);
          else if (e.key === "Escape" && sucht) schliesseSuche();
          else beantworteOffene(e);
          if (e.key === " " && (e.target as HTMLElement).matches(".qd-liste")) {
            e.preventDefault();
            blaettere(e.shiftKey ? -1 : 1);
          }
        }}
      >
        <Flaeche>
          <Ladebalken an={suchtNoch && !sucht} />
          {sucht ? <Trefferliste /> : <Nachrichtenliste />}
          <Rueckgaengigleiste />
        </Flaeche>
      </div>
      <Teiler breite={breite} onBreite={setBreite} name="Breite der Liste" />
      <div className="qd-mail-lesen" onKeyDown={zurueckZurListe}>
        <Flaeche>
          {bezug ? (
            <Lesebereich vorn={<ZurListe />} />
          ) : (
            <Leer symbol="envelope-simple-open">Keine Nachricht gewählt.</Leer>
          )}
        </Flaeche>
      </div>
      <Nachrichtdialoge />
    </>
  );
}

/** Reads on in the open message while the list keeps the focus. */
function blaettere(richtung: 1 | -1): void {
  const text = document.querySelector(".qd-lesen-rollen");
  text?.scrollBy({ top: richtung * text.clientHeight * 0.9 });
}

const ANTWORTEN = NACHRICHTAKTIONEN.filter(
  (a) => a !== "trenner" && /^(antworten|allen|weiterleiten)$/.test(a.name),
);

/** The open message may lie in another folder. Then no row of the list takes the keys that answer it. */
function beantworteOffene(e: KeyboardEvent): void {
  const { wert, konto } = detail.lies();
  if (wert && (e.target as HTMLElement).matches(".qd-liste:not([aria-activedescendant])"))
    tasteAus(e, ANTWORTEN, { ...wert, konto, ordner: wert.folder });
}

function zurueckZurListe(e: KeyboardEvent): void {
  if (e.key !== "Escape") return;
  holeListe();
  document.querySelector<HTMLElement>(".qd-mail-liste .qd-liste")?.focus();
}

function ZurListe() {
  return (
    <Symbolknopf
      symbol="arrow-left"
      titel="Zur Liste"
      className="qd-mail-zurueck"
      onClick={() => offen.setze(null)}
    />
  );
}
