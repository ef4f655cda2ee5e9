import type { Editor } from "@tiptap/react";
import { lazy, Suspense, useEffect, useRef, useState, type RefObject } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { formularplatz, leere, useUnfertig } from "../../grund/getipptes";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { frage } from "../../teile/Dialog";
import { Auswahl, Schalter, Textfeld } from "../../teile/Feld";
import { beiEsc, verlasseFormular } from "../../teile/formularende";
import { Knopf } from "../../teile/Knopf";
import { meldeFehler } from "../../teile/Meldungen";
import { SICHERTASTEN } from "../../teile/sichertasten";
import { Gerippe, Leiste } from "../../teile/Zustand";
import type { Signatur } from "../../typen";
import { postfaecher } from "../../zustand/postfach";
import { Abschnitt } from "../../teile/Abschnitt";
import { mitSignatur } from "./signaturliste";
import { Signaturbaukasten } from "./Signaturbaukasten";
import "./Signaturen.css";

// The editor is large, and the other pages do without it.
const Schreibfeld = lazy(() =>
  import("../../teile/schreiben/Schreibfeld").then((m) => ({ default: m.Schreibfeld })),
);

const LEER: Signatur = { name: "", html: "", konto: null, standard: false, standardAntwort: false };

/** Whoever makes the first signature of a mailbox wants to see it in the next message. */
const ERSTE = { standard: true, standardAntwort: true };

interface Offen {
  /** Its place in the list; -1 for a new one. */
  stelle: number;
  signatur: Signatur;
}

const FORMULAR = "signatur";

/** Outlives the page, as what is written in it does. */
const offene = formularplatz<Offen | null>("signatur", null, Boolean);

function wofuer(s: Signatur): string {
  const zweck = [s.standard && "neue Nachrichten", s.standardAntwort && "Antworten"].filter(Boolean);
  return `${s.konto ?? "Alle Postfächer"}${zweck.length ? ` · für ${zweck.join(" und ")}` : ""}`;
}

export function Signaturen() {
  const { wert, fehler, neu } = useLaden("signaturen", befehle.signaturen);
  const offen = useSpeicher(offene);
  const setOffen = (neu: Offen | null) => {
    leere(`felder ${FORMULAR}`);
    offene.setze(neu);
  };
  const verlasse = useRef<() => Promise<boolean>>(null);
  /** The signature at this place, once the open form is left. Null when the user stays in it. */
  const nach = async (stelle: number, s: Signatur): Promise<Signatur | null> => {
    if (!offen) return s;
    if (!(await verlasse.current?.())) return null;
    // Saving the other one may have changed it.
    return (await befehle.signaturen())[stelle] ?? s;
  };
  const oeffne = async (stelle: number, s: Signatur) => {
    const signatur = await nach(stelle, s);
    if (signatur) setOffen({ stelle, signatur });
  };

  /** The list as it is now counts: it may have changed in another window, or not be here yet. */
  const setze = async (alt: Signatur | null, neue: Signatur | null) => {
    await befehle.signaturen_setzen({ liste: mitSignatur(await befehle.signaturen(), alt, neue) });
    setOffen(null);
    neu();
  };
  const loesche = async (stelle: number, gezeigte: Signatur) => {
    const s = await nach(stelle, gezeigte);
    if (!s) return;
    const antwort = await frage({
      titel: `Signatur „${s.name}“ löschen?`,
      ja: "Signatur löschen",
      gefahr: true,
    });
    if (antwort !== "ja") return;
    await setze(s, null).catch((e: unknown) => meldeFehler(e));
  };
  const formular = offen && (
    <Formular
      key={`${offen.stelle}/${offen.signatur.html}`}
      alt={offen.signatur}
      verlassen={verlasse}
      istErste={(konto) => offen.stelle < 0 && !wert?.some((s) => s.konto === konto)}
      onSpeichern={(s) => setze(offen.stelle < 0 ? null : offen.signatur, s)}
      onSchliessen={() => setOffen(null)}
    />
  );
  return (
    <>
      <Abschnitt titel="Deine Signaturen">
        {fehler && <Leiste art="fehler">{fehler}</Leiste>}
        {!wert && !fehler && <Gerippe zeilen={3} />}
        {wert?.length === 0 && !offen && <p className="qd-schwach">Noch keine Signatur.</p>}
        {wert?.map((s, i) =>
          offen?.stelle === i ? (
            <div key={i}>{formular}</div>
          ) : (
            <div key={i} className="qd-konto">
              <div>
                <strong>{s.name}</strong>
                <small>{wofuer(s)}</small>
              </div>
              <Knopf klein onClick={() => oeffne(i, s)}>
                Bearbeiten
              </Knopf>
              <Knopf klein art="leise" onClick={() => loesche(i, s)}>
                Löschen …
              </Knopf>
            </div>
          ),
        )}
        {offen?.stelle === -1 && formular}
        {wert && !offen && (
          <div className="qd-knopfreihe">
            <Knopf
              symbol="plus"
              onClick={() =>
                setOffen({
                  stelle: -1,
                  signatur: wert.length ? LEER : { ...LEER, ...ERSTE },
                })
              }
            >
              Neue Signatur
            </Knopf>
          </div>
        )}
      </Abschnitt>
      <Signaturbaukasten
        onUebernehmen={async (html, name) => {
          await oeffne(-1, { ...LEER, ...(!wert?.length && ERSTE), name, html });
          document.querySelector(".qd-einstellungen")?.scrollTo({ top: 0 });
        }}
      />
    </>
  );
}

function Formular({
  alt,
  verlassen,
  istErste,
  onSpeichern,
  onSchliessen,
}: {
  alt: Signatur;
  /** Gets what leaves the form, after a question when something would be lost. */
  verlassen: RefObject<(() => Promise<boolean>) | null>;
  /** Whether it would be the mailbox's first one. */
  istErste: (konto: string | null) => boolean;
  onSpeichern: (s: Signatur) => Promise<void>;
  onSchliessen: () => void;
}) {
  const konten = useSpeicher(postfaecher, (p) => p.konten) ?? [];
  const { wert: s, offen, aendere } = useUnfertig(FORMULAR, alt);
  const [anfang] = useState(s.html);
  const [fehler, setFehler] = useState<string | null>(null);
  const editor = useRef<Editor | null>(null);
  const postfachwahl: readonly (readonly [string, string])[] = [
    ["", "Alle Postfächer"],
    ...konten.map((k) => [k.adresse, k.adresse] as const),
    ...(s.konto && !konten.some((k) => k.adresse === s.konto) ? [[s.konto, s.konto] as const] : []),
  ];

  const speichere = async () => {
    const [{ baustein }, { allesEingefuegt }] = await Promise.all([
      import("../../teile/schreiben/ausgabe"),
      import("../../teile/schreiben/unterwegs"),
    ]);
    await allesEingefuegt();
    try {
      await onSpeichern({
        ...s,
        name: s.name.trim(),
        html: editor.current ? baustein(editor.current) : s.html,
      });
      return true;
    } catch (e) {
      setFehler(fehlertext(e));
      return false;
    }
  };
  const verlasse = () =>
    verlasseFormular({ was: "Signatur", geaendert: offen, speichere, verwirf: onSchliessen });
  useEffect(() => void (verlassen.current = verlasse));
  return (
    <div className="qd-signaturformular" {...SICHERTASTEN} onKeyDown={beiEsc(verlasse)}>
      <div className="qd-eingabereihe">
        <Textfeld name="Name" autoFocus wert={s.name} onWert={(name) => aendere({ name })} />
        <Auswahl
          name="Postfach"
          wert={s.konto ?? ""}
          wahl={postfachwahl}
          onWert={(konto) => aendere({ konto: konto || null, ...(istErste(konto || null) && ERSTE) })}
        />
      </div>
      <div className="qd-signaturtext">
        <Suspense fallback={<Gerippe zeilen={4} />}>
          <Schreibfeld
            name="Signatur"
            anfang={anfang}
            mitSchrift
            onEditor={(e) => (editor.current = e)}
            onAenderung={async () => {
              const { zwischenstand } = await import("../../teile/schreiben/ausgabe");
              if (editor.current) aendere({ html: zwischenstand(editor.current) });
            }}
          />
        </Suspense>
      </div>
      <Schalter an={s.standard} onAn={(standard) => aendere({ standard })}>
        Für neue Nachrichten
      </Schalter>
      <Schalter an={s.standardAntwort} onAn={(standardAntwort) => aendere({ standardAntwort })}>
        Für Antworten und Weiterleitungen
      </Schalter>
      {fehler && <p className="qd-fehlertext">{fehler}</p>}
      <div className="qd-knopfreihe qd-formularfuss">
        <Knopf onClick={verlasse}>Abbrechen</Knopf>
        <Knopf art="haupt" onClick={speichere}>
          Speichern
        </Knopf>
      </div>
    </div>
  );
}
