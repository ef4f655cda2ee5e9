import type { Editor } from "@tiptap/react";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useSpeicher } from "../../grund/speicher";
import { bereinigen, ohneInnereBilder } from "../../grund/reinigen";
import { absatzHtml } from "../../grund/text";
import { kurzzeit } from "../../grund/zeit";
import { Aktionsknopf } from "../../teile/Aktionsknopf";
import { Schalter } from "../../teile/Feld";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { zwischenstand } from "../../teile/schreiben/ausgabe";
import { Schreibfeld, schreibeAb } from "../../teile/schreiben/Schreibfeld";
import { ersetze, fuegeAn, schneide } from "../../teile/schreiben/stueckweise";
import { Leiste } from "../../teile/Zustand";
import { ablagemenue } from "../ablage/faecher";
import { Zurueck } from "../ablage/Rahmen";
import {
  alsNeue,
  gespeicherte,
  reicheNach,
  schliesse,
  schreibe,
  setzeNurLokal,
  zettelVon,
  type Blatt,
} from "./blatt";
import { NOTIZAKTIONEN, notizordner } from "./notizaktionen";
import { notizen } from "./notizen";
import { sichere } from "./sichern";
import { ohneBilder, sagtDasselbe, schliesseAb, zettel, type Notiz, type Text, type Zettel } from "./zettel";

function inhaltVon(n: Notiz | undefined): string {
  if (!n) return "";
  if (n.html) return ohneInnereBilder(n.html);
  return n.text.split(/\r?\n/).map(absatzHtml).join("");
}

/** What the note says: as it is being written, or as it is stored. */
const textVon = (z: Zettel | undefined, n: Notiz | undefined): Text =>
  z ?? { titel: n?.titel ?? "", html: inhaltVon(n) };

/** The stored note that this text has come from. */
const stammVon = (z: Zettel | undefined, n: Notiz | undefined): Text | null =>
  z ? z.vorher : n ? { titel: n.titel, html: ohneBilder(inhaltVon(n)) } : null;

/** Adds what comes when the sheet of its note has closed. */
function ergaenze(b: Blatt, nachtrag: string): void {
  const z = zettelVon(b);
  const n = gespeicherte(b);
  if (!z && !n && b.id !== null) return; // thrown away meanwhile
  const davor = textVon(z, n);
  const neu = { titel: davor.titel, html: bereinigen(davor.html) + bereinigen(nachtrag) };
  schreibe({ ...b, id: n?.id ?? b.id }, neu, davor, stammVon(z, n));
}

/** Milliseconds that a typed letter may be in this page only. */
const PAUSE = 150;

/** The open note. Whatever is typed here is safe at once and stored a second later. */
export function Notizblatt({ blatt: b }: { blatt: Blatt }) {
  const z = useSpeicher(zettel, () => zettelVon(b));
  const n = useSpeicher(notizen.stand, () => gespeicherte(b));
  const [editor, setEditor] = useState<Editor | null>(null);
  const titelfeld = useRef<HTMLInputElement>(null);
  const [beginn] = useState(() => ({ ...schneide(textVon(z, n).html), stamm: stammVon(z, n) }));
  // What of a long note is not in the editor yet. Whoever takes the text takes it along.
  const rest = useRef(beginn.rest);
  const [istAnfang, setIstAnfang] = useState(beginn.rest !== "");
  const [titel, setTitel] = useState(textVon(z, n).titel);
  /** What is shown, without the last keys, as this editor writes it. */
  const gezeigt = useRef<Text>({ titel, html: "" });
  // The mailbox may have another text by the time that the last keys are taken in.
  const stamm = useRef(beginn.stamm);
  const jetzt = useRef({ b, n, titel });
  jetzt.current = { b, n, titel };

  const naechstes = (html: string) => {
    const { anfang, rest: weiteres } = schneide(html);
    rest.current = weiteres;
    setIstAnfang(weiteres !== "");
    return anfang;
  };

  // Reading a long text takes longer than a key may. So it is read between keys, and the longer it takes the
  // more seldom.
  const uhr = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const pause = useRef(PAUSE);
  const uebernimm = useCallback(() => {
    if (uhr.current === undefined || !editor) return;
    clearTimeout(uhr.current);
    uhr.current = undefined;
    const beginn = performance.now();
    const davor = gezeigt.current;
    gezeigt.current = { titel: jetzt.current.titel, html: zwischenstand(editor) + rest.current };
    schreibe(jetzt.current.b, gezeigt.current, davor, stamm.current);
    pause.current = Math.max(PAUSE, 8 * (performance.now() - beginn));
  }, [editor]);
  const merke = () => {
    uhr.current ??= setTimeout(() => uebernimmJetzt.current(), pause.current);
  };
  const uebernimmJetzt = useRef(uebernimm);
  uebernimmJetzt.current = uebernimm;
  useEffect(() => {
    const ende = reicheNach(uebernimm);
    // Whoever goes on writing in another window finds the last letters there.
    addEventListener("blur", uebernimm);
    return () => {
      removeEventListener("blur", uebernimm);
      uebernimm();
      ende();
    };
  }, [uebernimm]);

  // Another window writes in the same note, or it was changed elsewhere. A key that is pressed next must find its words
  // here.
  useEffect(() => {
    if (!editor || editor.isDestroyed) return; // on a busy computer another one takes its place at once
    const inhalt = () => zwischenstand(editor) + rest.current;
    gezeigt.current.html ||= inhalt();
    const folge = () => {
      const { b, n } = jetzt.current;
      const da = zettelVon(b);
      if (da) stamm.current = da.vorher;
      const hier = gezeigt.current;
      // The mailbox has all that was written here, and something newer.
      const neueres =
        da?.gesichert && n && n.geaendertMs > da.seit && !sagtDasselbe(da, textVon(undefined, n));
      if (neueres) return void schliesseAb(da.schluessel);
      const neu = textVon(da, n);
      if (neu.titel === hier.titel && neu.html === hier.html) return;
      if (!da && (!n || uhr.current !== undefined || sagtDasselbe(neu, hier))) return;
      flushSync(() => setTitel(neu.titel));
      const hinten = rest.current;
      const bekannt = hinten && neu.html.endsWith(hinten);
      ersetze(editor, bekannt ? neu.html.slice(0, -hinten.length) : naechstes(neu.html), Boolean(da));
      gezeigt.current = da ? neu : { titel: neu.titel, html: inhalt() };
      stamm.current = stammVon(da, n);
    };
    queueMicrotask(folge); // React draws nothing at once in here
    return zettel.horche(folge);
  }, [editor, n]);

  useEffect(() => {
    if (b.id === null && !z) titelfeld.current?.focus();
  }, []);

  // To draw it anew for each letter of the title would take longer than that may.
  const text = useMemo(
    () => (
      <Schreibfeld
        name="Text der Notiz"
        anfang={beginn.anfang}
        mittendrin={Boolean(z)}
        onEditor={setEditor}
        onAenderung={merke}
        onNachtrag={(html) => ergaenze(jetzt.current.b, html)}
      />
    ),
    [],
  );

  const ordner = n ? ablagemenue(notizordner, n) : [];
  return (
    <div className="qd-notizblatt">
      <div
        className="qd-rahmen-leiste"
        // Whoever presses a button in between goes on writing.
        onMouseDown={(e) => e.preventDefault()}
      >
        <Zurueck onZurueck={schliesse} />
        {b.id === null ? (
          <Schalter an={b.nurLokal} onAn={(an) => setzeNurLokal(b, an)}>
            Nur auf diesem Rechner
          </Schalter>
        ) : (
          <span className="qd-notizstand" role="status">
            {standtext(n, z)}
          </span>
        )}
        <span className="qd-luecke" />
        {ordner.length > 0 && (
          <Symbolknopf symbol="folder-simple" titel="Verschieben" onClick={(e) => zeigeMenue(e, ordner)} />
        )}
        {n && <Aktionsknopf aktionen={NOTIZAKTIONEN} name="fenster" t={n} />}
        {n && <Aktionsknopf aktionen={NOTIZAKTIONEN} name="entfernen" t={n} />}
      </div>
      {z?.fehler && (
        <Leiste
          art="fehler"
          tat={
            <>
              <Knopf klein onClick={() => sichere(z.schluessel)}>
                Noch einmal versuchen
              </Knopf>
              {z.id !== null && (
                <Knopf klein onClick={() => alsNeue(z)}>
                  Als neue Notiz speichern
                </Knopf>
              )}
            </>
          }
        >
          {z.fehler} Dein Text bleibt hier und wird gespeichert, sobald es geht.
        </Leiste>
      )}
      <input
        ref={titelfeld}
        className="qd-notiztitel"
        aria-label="Titel"
        placeholder="Titel"
        value={titel}
        onChange={(e) => {
          setTitel(e.target.value);
          merke();
        }}
        onKeyDown={(e) => {
          if (e.key !== "Enter" || !editor) return;
          e.preventDefault();
          schreibeAb(editor, "start");
        }}
      />
      {text}
      {istAnfang && (
        <Leiste
          tat={
            <Knopf klein onClick={() => editor && fuegeAn(editor, naechstes(rest.current))}>
              Mehr zeigen
            </Knopf>
          }
        >
          Diese Notiz ist sehr lang. Hier steht ihr Anfang.
        </Leiste>
      )}
    </div>
  );
}

function standtext(n: Notiz | undefined, z: Zettel | undefined): string {
  const hier = n?.nurHier && "Nur auf diesem Rechner";
  const stand =
    z && !z.gesichert
      ? z.fehler
        ? "Nur hier gesichert"
        : "Wird gespeichert …"
      : n && `Geändert: ${kurzzeit(n.geaendertMs)}`;
  return [hier, stand].filter(Boolean).join(" · ");
}
