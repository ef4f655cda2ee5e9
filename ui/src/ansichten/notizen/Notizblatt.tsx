import type { Editor } from "@tiptap/react";
import { useCallback, useEffect, useMemo, useRef, useState } from "react";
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
import { fuegeAn, schneide } from "../../teile/schreiben/stueckweise";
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
import { abdruck, eigene, hoere, zettel, type Notiz, type Zettel } from "./zettel";

function inhaltVon(n: Notiz | undefined): string {
  if (!n) return "";
  if (n.html) return ohneInnereBilder(n.html);
  return n.text.split(/\r?\n/).map(absatzHtml).join("");
}

/** Adds words that come when the sheet of their note has closed. */
function ergaenze(geschlossen: Blatt, text: string): void {
  const b = heute(geschlossen);
  const z = zettelVon(b);
  const n = gespeicherte(b);
  if (!z && !n && b.id !== null) return; // thrown away meanwhile
  const bisher = z?.html ?? bereinigen(inhaltVon(n));
  schreibe(b, z?.titel ?? n?.titel ?? "", bisher + absatzHtml(text), n ? abdruck(n) : null);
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
  const eigenes = useRef<string | null>(null);
  const [beginn] = useState(() => schneide(z?.html ?? inhaltVon(n)));
  // What of a long note is not in the editor yet. Whoever takes the text takes it along.
  const rest = useRef(beginn.rest);
  const [istAnfang, setIstAnfang] = useState(beginn.rest !== "");
  const [titel, setTitel] = useState(z?.titel ?? n?.titel ?? "");

  const naechstes = (html: string) => {
    const { anfang, rest: weiteres } = schneide(html);
    rest.current = weiteres;
    setIstAnfang(weiteres !== "");
    return anfang;
  };
  const zeige = (html: string, neuerTitel: string) => {
    if (!editor) return;
    setTitel(neuerTitel);
    const { from } = editor.state.selection;
    editor.commands.setContent(naechstes(html), { emitUpdate: false });
    if (editor.isFocused) editor.commands.setTextSelection(Math.min(from, editor.state.doc.content.size));
  };
  const zeigeGespeicherte = () => {
    beruehrt.current = false;
    basis.current = gespeichert;
    zeige(inhaltVon(n), n?.titel ?? "");
  };

  // Another window writes in the same note.
  const geschrieben = z && `${z.titel}\n${z.html}`;
  useEffect(() => {
    if (!z || geschrieben === eigenes.current) return;
    eigenes.current = geschrieben!;
    if (editor && (z.html !== editor.getHTML() + rest.current || z.titel !== titel)) zeige(z.html, z.titel);
  }, [editor, geschrieben]);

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
    const html = zwischenstand(editor) + rest.current;
    eigenes.current = `${jetzt.current.titel}\n${html}`;
    schreibe(jetzt.current.b, jetzt.current.titel, html, basis.current);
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
        onEditor={setEditor}
        onAenderung={merke}
        onNachtrag={(text) => ergaenze(jetzt.current.b, text)}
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
