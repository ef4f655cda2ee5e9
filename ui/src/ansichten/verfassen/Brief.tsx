import type { Editor } from "@tiptap/react";
import { useEffect, useRef, useState, type DragEvent, type KeyboardEvent } from "react";
import { befehle } from "../../befehle";
import { klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf, useArbeit } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { fuegeBilderEin, schreibeAb, Schreibfeld } from "../../teile/schreiben/Schreibfeld";
import { istBild } from "../../teile/schreiben/bilder";
import { zwischenstand } from "../../teile/schreiben/ausgabe";
import { Leiste } from "../../teile/Zustand";
import type { Adresse, Entwurf, Kontoangabe, Signatur } from "../../typen";
import { Anredewahl } from "../lesen/Adresskarte";
import { Anlagen } from "./Anlagen";
import { alsAnhaenge } from "./dateien";
import { adresseVon, zerlege } from "./empfaenger";
import { alleEmpfaenger, Empfaengerfeld, type Empfaenger } from "./Empfaengerfeld";
import { setzeSignatur, signaturenFuer, unberuehrt, vorgabe } from "./signatur";
import { useUebernahme } from "./uebernahme";
import { schliesse, verschicke, verwirf, type Fertiges } from "./verschicken";
import { haltePlatz, merkeStand } from "./zwischenstand";
import "./Brief.css";

interface BriefEigenschaften {
  token: string;
  entwurf: Entwurf;
  konten: Kontoangabe[];
  signaturen: Signatur[];
}

const UNVOLLSTAENDIG = "Die Anhänge sind noch nicht vollständig.";

const feld = (text: string): Empfaenger => ({ fest: zerlege(text), text: "" });

export function Brief({ token, entwurf, konten, signaturen }: BriefEigenschaften) {
  const [konto, setKonto] = useState(entwurf.konto);
  const [an, setAn] = useState(() => feld(entwurf.an));
  const [cc, setCc] = useState(() => feld(entwurf.cc));
  const [bcc, setBcc] = useState(() => feld(entwurf.bcc));
  const [mitCc, setMitCc] = useState(Boolean(entwurf.cc));
  const [mitBcc, setMitBcc] = useState(Boolean(entwurf.bcc));
  const [betreff, setBetreff] = useState(entwurf.betreff);
  const [anhaenge, setAnhaenge] = useState(entwurf.anhaenge ?? []);
  const [fehlend, setFehlend] = useState(entwurf.fehlend ?? []);
  const [adressen, setAdressen] = useState<Adresse[]>([]);
  const [fehler, setFehler] = useState<string | null>(null);
  const [arbeitet, arbeite] = useArbeit();
  const [zieht, setZieht] = useState(false);
  const uebernahme = useUebernahme(entwurf);
  const editor = useRef<Editor | null>(null);
  const signatur = useRef(vorgabe(signaturen, entwurf.konto, entwurf.modus)?.html);
  const dateiwahl = useRef<HTMLInputElement>(null);
  const geaendert = useRef(entwurf.beruehrt ?? false);
  const erledigt = useRef(false);

  const stand = (): Entwurf => ({
    ...entwurf,
    konto,
    an: alleEmpfaenger(an).join(", "),
    cc: alleEmpfaenger(cc).join(", "),
    bcc: alleEmpfaenger(bcc).join(", "),
    betreff,
    html: editor.current ? zwischenstand(editor.current) : entwurf.html,
    anhaenge,
    fehlend,
    beruehrt: true,
  });
  const jetzt = useRef(stand);
  jetzt.current = stand;

  const uhr = useRef<ReturnType<typeof setTimeout>>(undefined);
  const merke = useRef(() => {
    clearTimeout(uhr.current);
    if (!erledigt.current) merkeStand(token, jetzt.current());
  }).current;
  const merkeBald = useRef(() => {
    geaendert.current = true;
    clearTimeout(uhr.current);
    uhr.current = setTimeout(merke, 1000);
  }).current;

  const gezeigt = useRef([konto, an, cc, bcc, betreff, anhaenge]);
  useEffect(() => {
    const neu = [konto, an, cc, bcc, betreff, anhaenge];
    if (neu.some((wert, i) => wert !== gezeigt.current[i])) merkeBald();
    gezeigt.current = neu;
  }, [konto, an, cc, bcc, betreff, anhaenge, merkeBald]);

  const marke = uebernahme.wert?.marke;
  useEffect(() => {
    const geht = () => {
      if (geaendert.current) merke();
      if (marke && !erledigt.current) void befehle.weiterleitung_freigeben({ marke }).catch(() => undefined);
    };
    // Later, at "pagehide", WebKit sends no more calls.
    addEventListener("beforeunload", geht);
    return () => removeEventListener("beforeunload", geht);
  }, [marke, merke]);
  useEffect(() => haltePlatz(token, () => !erledigt.current), [token]);
  useEffect(() => {
    befehle.adressen().then(setAdressen, () => undefined);
  }, []);
  useEffect(() => {
    document.title = betreff || "Neue Nachricht";
  }, [betreff]);

  const fertiges = (): Fertiges => ({
    token,
    entwurf: { ...jetzt.current(), uebernahme: marke },
    editor: editor.current!,
    empfaenger: { an: alleEmpfaenger(an), cc: alleEmpfaenger(cc), bcc: alleEmpfaenger(bcc) },
  });
  const gib = (weg: "senden" | "entwurf") => {
    if (arbeitet) return;
    if (!uebernahme.sendbar) {
      setFehler(UNVOLLSTAENDIG);
      return;
    }
    arbeite(async () => {
      setFehler(null);
      const klage = await verschicke(fertiges(), weg, () => (erledigt.current = true));
      if (klage) setFehler(klage);
    });
  };
  const brichAb = () =>
    arbeite(async () => {
      const wahl = geaendert.current ? await verwirf() : "weg";
      if (wahl === "speichern") gib("entwurf");
      if (wahl !== "weg") return;
      erledigt.current = true;
      if (marke) await befehle.weiterleitung_freigeben({ marke }).catch(() => undefined);
      await schliesse(token);
    });

  const haenge = async (dateien: readonly File[]) => {
    const neue = await alsAnhaenge(dateien);
    if (neue.length) setAnhaenge((alle) => [...alle, ...neue]);
  };
  const lege = (e: DragEvent) => {
    setZieht(false);
    const dateien = [...e.dataTransfer.files];
    if (!dateien.length) return;
    e.preventDefault();
    const e2 = editor.current;
    const imText = e2?.view.dom.parentElement?.contains(e.target as Node);
    if (e2 && imText && dateien.every(istBild)) {
      void fuegeBilderEin(e2, dateien, e2.view.posAtCoords({ left: e.clientX, top: e.clientY })?.pos);
    } else void haenge(dateien);
  };

  const wechsleKonto = (neues: string) => {
    const neue = vorgabe(signaturen, neues, entwurf.modus)?.html;
    if (editor.current && unberuehrt(editor.current, signatur.current)) {
      setzeSignatur(editor.current, neue ?? null);
      signatur.current = neue;
    }
    setKonto(neues);
  };
  const waehleSignatur = (s: Signatur | null) => {
    if (editor.current) setzeSignatur(editor.current, s?.html ?? null);
    signatur.current = s?.html;
  };

  const taste = (e: KeyboardEvent) => {
    const strg = e.ctrlKey || e.metaKey;
    if (strg && e.key === "Enter") {
      e.preventDefault();
      gib("senden");
    } else if (strg && e.key.toLowerCase() === "s") {
      e.preventDefault();
      gib("entwurf");
    } else if (e.key === "Escape") {
      // Else the same key would close the question at once.
      e.preventDefault();
      brichAb();
    }
  };

  const einer = an.fest.length === 1 && !an.text && !cc.fest.length ? adresseVon(an.fest[0]!) : null;
  const auswahl = signaturenFuer(signaturen, konto);
  return (
    <div
      className="qd-brief"
      onKeyDownCapture={(e) => {
        // Before the editor makes a line break of it. Dialogues lie outside the letter.
        const imBrief = e.currentTarget.contains(e.target as Node);
        if (imBrief && (e.ctrlKey || e.metaKey) && e.key === "Enter") {
          e.stopPropagation();
          taste(e);
        }
      }}
      onKeyDown={taste}
      onDragEnter={(e) => e.dataTransfer.types.includes("Files") && setZieht(true)}
      onDragOver={(e) => e.dataTransfer.types.includes("Files") && e.preventDefault()}
      onDragLeave={(e) => !e.currentTarget.contains(e.relatedTarget as Node | null) && setZieht(false)}
      onDropCapture={lege}
    >
      <div className="qd-brief-taten" role="toolbar" aria-label="Nachricht">
        <Knopf
          art="haupt"
          symbol="paper-plane-tilt"
          title={uebernahme.sendbar ? "Senden (Strg+Enter)" : UNVOLLSTAENDIG}
          disabled={arbeitet || !uebernahme.sendbar}
          onClick={() => gib("senden")}
        >
          Senden
        </Knopf>
        <Knopf art="leise" symbol="paperclip" onClick={() => dateiwahl.current?.click()}>
          Anhängen
        </Knopf>
        <span className="qd-luecke" />
        <Knopf
          art="leise"
          symbol="floppy-disk"
          className="qd-brief-kurz"
          title="Entwurf speichern und schliessen (Strg+S)"
          disabled={arbeitet || !uebernahme.sendbar}
          onClick={() => gib("entwurf")}
        >
          <span>Entwurf speichern</span>
        </Knopf>
        <Symbolknopf symbol="trash" titel="Verwerfen (Esc)" disabled={arbeitet} onClick={brichAb} />
        <input
          ref={dateiwahl}
          type="file"
          multiple
          hidden
          onChange={(e) => {
            void haenge([...(e.target.files ?? [])]);
            e.target.value = "";
          }}
        />
      </div>
      {fehler && !(fehler === UNVOLLSTAENDIG && uebernahme.sendbar) && <Leiste art="fehler">{fehler}</Leiste>}
      {fehlend.length > 0 && (
        <Leiste
          art="warnung"
          tat={<Symbolknopf symbol="x" titel="Hinweis schliessen" onClick={() => setFehlend([])} />}
        >
          Diese Anhänge waren zu gross für den Zwischenstand, bitte neu anhängen: {fehlend.join(", ")}
        </Leiste>
      )}
      <div className="qd-briefkopf">
        {konten.length > 1 && (
          <div className="qd-briefzeile">
            <label htmlFor="qd-von">Von</label>
            <select id="qd-von" value={konto} onChange={(e) => wechsleKonto(e.target.value)}>
              {!konten.some((k) => k.adresse === konto) && <option value={konto}>{konto}</option>}
              {konten.map((k) => (
                <option key={k.adresse} value={k.adresse}>
                  {k.name && k.name !== k.adresse ? `${k.name} <${k.adresse}>` : k.adresse}
                </option>
              ))}
            </select>
          </div>
        )}
        <Empfaengerfeld name="An" wert={an} onWert={setAn} adressen={adressen} autoFocus={!entwurf.an}>
          {einer && <Anredewahl key={einer} adresse={einer} konto={konto} knapp />}
          {!mitCc && (
            <Knopf klein art="leise" onClick={() => setMitCc(true)}>
              Cc
            </Knopf>
          )}
          {!mitBcc && (
            <Knopf klein art="leise" onClick={() => setMitBcc(true)}>
              Bcc
            </Knopf>
          )}
        </Empfaengerfeld>
        {mitCc && (
          <Empfaengerfeld name="Cc" wert={cc} onWert={setCc} adressen={adressen} autoFocus={!entwurf.cc} />
        )}
        {mitBcc && (
          <Empfaengerfeld
            name="Bcc"
            wert={bcc}
            onWert={setBcc}
            adressen={adressen}
            autoFocus={!entwurf.bcc}
          />
        )}
        <div className="qd-briefzeile">
          <label htmlFor="qd-betreff">Betreff</label>
          <input
            id="qd-betreff"
            value={betreff}
            onChange={(e) => setBetreff(e.target.value)}
            onKeyDown={(e) => {
              if (e.key !== "Enter" || e.ctrlKey || e.metaKey) return;
              e.preventDefault();
              if (editor.current) schreibeAb(editor.current, "start");
            }}
          />
        </div>
      </div>
      <Schreibfeld
        name="Text der Nachricht"
        anfang={entwurf.html}
        onAenderung={merkeBald}
        onDateien={(dateien) => void haenge(dateien)}
        onEditor={(e) => {
          editor.current = e;
          if (e && entwurf.an) schreibeAb(e, "start");
        }}
        werkzeuge={
          auswahl.length > 0 && (
            <Knopf
              klein
              art="leise"
              symbol="signature"
              className="qd-brief-kurz"
              title="Signatur"
              onClick={(e) =>
                zeigeMenue(e, [
                  ...auswahl.map((s) => ({ text: s.name, symbol: "signature", tu: () => waehleSignatur(s) })),
                  "trenner",
                  { text: "Ohne Signatur", symbol: "prohibit", tu: () => waehleSignatur(null) },
                ])
              }
            >
              <span>Signatur</span>
            </Knopf>
          )
        }
      />
      <Anlagen
        uebernahme={uebernahme}
        anhaenge={anhaenge}
        onEntfernen={(i) => setAnhaenge(anhaenge.filter((_, n) => n !== i))}
      />
      <div className={klassen("qd-ablage", zieht && "qd-an")} aria-hidden={!zieht}>
        <Ikone name="paperclip" />
        Hier ablegen zum Anhängen — Bilder über dem Text kommen in den Text.
      </div>
    </div>
  );
}
