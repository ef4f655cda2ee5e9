import { getHTMLFromFragment, type Editor } from "@tiptap/react";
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
  entscheide,
  gespeicherte,
  heute,
  reicheNach,
  schliesse,
  schreibe,
  setzeNurLokal,
  verlasse,
  zettelVon,
  type Blatt,
} from "./blatt";
import { NOTIZAKTIONEN, notizordner } from "./notizaktionen";
import { notizen } from "./notizen";
import { sichere } from "./sichern";
import { abdruck, eigene, hoere, zettel, type Notiz, type Text, type Zettel } from "./zettel";

function inhaltVon(n: Notiz | undefined): string {
  if (!n) return "";
  if (n.html) return ohneInnereBilder(n.html);
  return n.text.split(/\r?\n/).map(absatzHtml).join("");
}

/** Adds what comes when the sheet of its note has closed. */
function ergaenze(geschlossen: Blatt, nachtrag: string): void {
  const b = heute(geschlossen);
  const z = zettelVon(b);
  const n = gespeicherte(b);
  if (!z && !n && b.id !== null) return; // thrown away meanwhile
  const titel = z?.titel ?? n?.titel ?? "";
  const html = z?.html ?? bereinigen(inhaltVon(n));
  schreibe(b, { titel, html: html + bereinigen(nachtrag) }, n ? abdruck(n) : null, { titel, html });
}

/** Milliseconds that a typed letter may be in this page only. */
const PAUSE = 150;

/** The open note. Whatever is typed here is safe at once and stored a second later. */
export function Notizblatt({ blatt: b }: { blatt: Blatt }) {
  const z = useSpeicher(zettel, () => zettelVon(b));
  const n = useSpeicher(notizen.stand, () => gespeicherte(b));
  const [editor, setEditor] = useState<Editor | null>(null);
  const titelfeld = useRef<HTMLInputElement>(null);
  // The stored version that the shown text grew from.
  const gespeichert = useMemo(() => (n ? abdruck(n) : null), [n]);
  const basis = useRef(gespeichert);
  const beruehrt = useRef(false);
  const [beginn] = useState(() => schneide(z?.html ?? inhaltVon(n)));
  // What of a long note is not in the editor yet. Whoever takes the text takes it along.
  const rest = useRef(beginn.rest);
  const [istAnfang, setIstAnfang] = useState(beginn.rest !== "");
  const [titel, setTitel] = useState(z?.titel ?? n?.titel ?? "");

  // What all windows with this note know of the text: what is typed here comes to it.
  const gemeinsam = useRef<Text | undefined>(z);
  /** The same as this editor shows it, which is another way of writing it: only what is typed here is a change. */
  const gezeigt = useRef({ titel, doc: editor?.state.doc });

  const naechstes = (html: string) => {
    const { anfang, rest: weiteres } = schneide(html);
    rest.current = weiteres;
    setIstAnfang(weiteres !== "");
    return anfang;
  };
  const zeigeGespeicherte = () => {
    if (!editor) return;
    beruehrt.current = false;
    basis.current = gespeichert;
    const neuerTitel = n?.titel ?? "";
    setTitel(neuerTitel);
    ersetze(editor, naechstes(inhaltVon(n)));
    gezeigt.current = { titel: neuerTitel, doc: editor.state.doc };
  };

  // Another window writes in the same note. A key that is pressed next must find its words here.
  useEffect(() => {
    if (!editor) return;
    gezeigt.current.doc = editor.state.doc;
    const folge = () => {
      const neu = zettelVon(jetzt.current.b);
      const alt = gemeinsam.current;
      if (!neu || (neu.titel === alt?.titel && neu.html === alt?.html)) return;
      gemeinsam.current = neu;
      flushSync(() => setTitel(neu.titel));
      const hinten = rest.current;
      const bekannt = hinten && neu.html.endsWith(hinten);
      const text = bekannt ? neu.html.slice(0, -hinten.length) : naechstes(neu.html);
      gezeigt.current = { titel: neu.titel, doc: ersetze(editor, text, true) };
    };
    return zettel.horche(folge);
  }, [editor]);

  useEffect(
    () =>
      hoere((m) => {
        if (m.art !== "gesichert" || m.was.konto !== b.konto) return;
        const { schluessel, alt, id } = m.was;
        if (schluessel === b.schluessel || alt === b.id || id === b.id) basis.current = abdruck(m.was);
      }),
    [b],
  );

  // The stored note has changed: by our own saving, or elsewhere. What the user has touched stays.
  const fremd =
    !z &&
    editor !== null &&
    gespeichert !== null &&
    gespeichert !== basis.current &&
    !eigene.has(gespeichert) &&
    gespeichert !== abdruck({ titel, html: editor.getHTML() + rest.current });
  useEffect(() => {
    if (!editor || z) return;
    if (!fremd) basis.current = gespeichert ?? basis.current;
    else if (!beruehrt.current) zeigeGespeicherte();
  }, [editor, z === undefined, gespeichert]);

  useEffect(() => {
    if (b.id === null && !z) titelfeld.current?.focus();
    addEventListener("pagehide", verlasse);
    return () => removeEventListener("pagehide", verlasse);
  }, []);

  // Reading a long text takes longer than a key may. So it is read between keys, and the longer it takes the
  // more seldom.
  const uhr = useRef<ReturnType<typeof setTimeout> | undefined>(undefined);
  const pause = useRef(PAUSE);
  const jetzt = useRef({ b, titel });
  jetzt.current = { b, titel };
  const uebernimm = useCallback(() => {
    if (uhr.current === undefined || !editor) return;
    clearTimeout(uhr.current);
    uhr.current = undefined;
    const beginn = performance.now();
    const { titel: titelDavor, doc } = gezeigt.current;
    const davor = {
      titel: titelDavor,
      html: getHTMLFromFragment(doc!.content, editor.schema) + rest.current,
    };
    gemeinsam.current = { titel: jetzt.current.titel, html: zwischenstand(editor) + rest.current };
    gezeigt.current = { titel: jetzt.current.titel, doc: editor.state.doc };
    schreibe(jetzt.current.b, gemeinsam.current, basis.current, davor);
    pause.current = Math.max(PAUSE, 8 * (performance.now() - beginn));
  }, [editor]);
  useEffect(() => {
    const ende = reicheNach(uebernimm);
    // Whoever goes on writing in another window finds the last letters there, and none comes to overwrite new ones.
    addEventListener("blur", uebernimm);
    return () => {
      removeEventListener("blur", uebernimm);
      uebernimm();
      ende();
    };
  }, [uebernimm]);
  const merke = () => {
    beruehrt.current = true;
    uhr.current ??= setTimeout(uebernimm, pause.current);
  };

  const ordner = n ? ablagemenue(notizordner, n) : [];
  return (
    <div className="qd-notizblatt">
      <div className="qd-rahmen-leiste">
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
      {z?.konflikt && <Konflikt z={z} />}
      {z?.fehler && !z.konflikt && (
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
      {fremd && beruehrt.current && (
        <Leiste
          tat={
            <Knopf klein onClick={zeigeGespeicherte}>
              Neue Fassung zeigen
            </Knopf>
          }
        >
          Diese Notiz wurde inzwischen an anderer Stelle geändert.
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
      <Schreibfeld
        name="Text der Notiz"
        anfang={beginn.anfang}
        mittendrin={Boolean(z)}
        onEditor={setEditor}
        onAenderung={merke}
        onNachtrag={(html) => ergaenze(jetzt.current.b, html)}
      />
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
  const stand = z
    ? z.konflikt || z.fehler
      ? "Nur hier gesichert"
      : "Wird gespeichert …"
    : n && `Geändert: ${kurzzeit(n.geaendertMs)}`;
  return [hier, stand].filter(Boolean).join(" · ");
}

function Konflikt({ z }: { z: Zettel }) {
  return (
    <Leiste
      art="warnung"
      tat={
        <>
          <Knopf klein art="haupt" onClick={() => entscheide(z, "beide")}>
            Beide behalten
          </Knopf>
          <Knopf klein onClick={() => entscheide(z, "meine")}>
            Diese speichern
          </Knopf>
          <Knopf klein onClick={() => entscheide(z, "andere")}>
            Die andere nehmen
          </Knopf>
        </>
      }
    >
      Diese Notiz wurde inzwischen an anderer Stelle geändert. Deine Fassung ist hier gesichert.
    </Leiste>
  );
}
