import { useCallback, useEffect, useState, type DragEvent } from "react";
import { befehle } from "../../befehle";
import { tasteAus, type Aktionen } from "../../teile/aktionen";
import { useFokusNachHalt } from "../../grund/fokus";
import { useHerrenloseTasten } from "../../grund/tasten";
import { klassen } from "../../grund/text";
import { verlaesst } from "../../grund/verlassen";
import { Aktionsknopf } from "../../teile/Aktionsknopf";
import { Ikone } from "../../teile/Ikone";
import { Knopf } from "../../teile/Knopf";
import { istBild } from "../../teile/schreiben/bilder";
import { fuegeBilderEin } from "../../teile/schreiben/einfuegen";
import { schreibeAb, Schreibfeld } from "../../teile/schreiben/Schreibfeld";
import { Ladebalken, Leer, Leiste, useVerzoegert } from "../../teile/Zustand";
import type { Entwurf, Kontoangabe, Signatur } from "../../typen";
import { setzeHier } from "../../zustand/postfach";
import { waehleDateien } from "../dateiwahl/waehlen";
import { Anlagen } from "./Anlagen";
import { bezug } from "./bezug";
import { Briefkopf } from "./Briefkopf";
import { gibFrei, useAnnahme } from "./dateien";
import { eigenesEnde } from "./eigentext";
import { Schreibhilfe, Schreibvorschlag, useSchreibfrage } from "./Schreibhilfe";
import { Signaturwahl, useSignatur } from "./Signaturwahl";
import { useUebernahme } from "./uebernahme";
import { useBriefstand } from "./useBriefstand";
import { useVersand, zuFrueh } from "./useVersand";
import "./Brief.css";

interface BriefEigenschaften {
  token: string;
  entwurf: Entwurf;
  /** Paths of files that are attached at once. */
  dateien: readonly string[];
  konten: Kontoangabe[];
  signaturen: Signatur[];
}

interface Ziel {
  gib: (weg: "senden" | "sichern") => unknown;
  brichAb: () => unknown;
  istEntwurf: boolean;
  haengeAn: () => unknown;
}

const AKTIONEN: Aktionen<Ziel> = [
  {
    name: "senden",
    text: "Senden",
    symbol: "paper-plane-tilt",
    taste: "Strg+Eingabe",
    tu: (z) => z.gib("senden"),
  },
  { name: "anhaengen", text: "Anhängen", symbol: "paperclip", tu: (z) => z.haengeAn() },
  {
    name: "entwurf",
    text: "Entwurf speichern",
    symbol: "floppy-disk",
    taste: "Strg+S",
    tu: (z) => z.gib("sichern"),
  },
  {
    name: "verwerfen",
    text: (z) => (z.istEntwurf ? "Fenster schließen, der Entwurf bleibt" : "Nachricht verwerfen"),
    symbol: (z) => (z.istEntwurf ? "x" : "trash"),
    taste: "Esc",
    tu: (z) => z.brichAb(),
  },
];

const FORT = { senden: "Die Nachricht liegt im Postausgang.", entwurf: "Der Entwurf ist gespeichert." };

/** Mostly the window is gone before it has to say so. */
function Fort({ text }: { text: string }) {
  if (!useVerzoegert(true)) return null;
  return (
    <Leer
      symbol="check-circle"
      tat={<Knopf onClick={() => befehle.fenster_schliessen()}>Fenster schließen</Knopf>}
    >
      {text}
    </Leer>
  );
}

/** A letter while it is written. */
export function Brief({ token, entwurf, dateien, konten: anfangs, signaturen }: BriefEigenschaften) {
  const brief = useBriefstand(token, entwurf);
  const { felder, setze, editor, kommend, merkeBald, abgegeben } = brief;
  const uebernahme = useUebernahme(entwurf, (ohne) => setze({ ohne }));
  const annahme = useAnnahme(
    dateien,
    useCallback((neu) => setze((alt) => ({ anlagen: [...alt.anlagen, neu] })), [setze]),
  );
  kommend.current = annahme.kommend;
  const nimmtAn = annahme.kommend.length > 0;
  useEffect(() => {
    if (nimmtAn) merkeBald();
  }, [nimmtAn, merkeBald]);
  const sendbar = uebernahme.sendbar && !felder.fehlend.length;
  const versand = useVersand(token, brief, {
    marke: uebernahme.wert?.marke,
    sendbar,
    vollstaendig: uebernahme.vollstaendig,
    vergiss: uebernahme.vergiss,
  });
  const [konten, setKonten] = useState(anfangs);
  useEffect(() => {
    // Perhaps the mailbox was removed while the letter was written, and another one is there to send it.
    if (versand.fehler) befehle.konten().then(setKonten, () => undefined);
  }, [versand.fehler]);
  const signatur = useSignatur(editor, signaturen, entwurf);
  const schreibfrage = useSchreibfrage();
  useHerrenloseTasten(".qd-schreibfeld-text");
  useEffect(() => {
    if (token) void befehle.tasten_nehmen();
  }, [token]);
  const [zieht, setZieht] = useState(false);

  const marke = uebernahme.wert?.marke;
  useEffect(() => {
    if (!marke) return;
    const geht = () => {
      if (!abgegeben()) void befehle.weiterleitung_freigeben({ marke }).catch(() => undefined);
    };
    addEventListener("beforeunload", geht);
    return () => removeEventListener("beforeunload", geht);
  }, [marke, abgegeben]);

  const { geaendert } = brief;
  useEffect(() => {
    // A letter that nobody has touched is forgotten with its window.
    const geht = () => {
      if (!geaendert() && !abgegeben()) gibFrei([], entwurf.html);
    };
    addEventListener("beforeunload", geht);
    return () => removeEventListener("beforeunload", geht);
  }, [entwurf, geaendert, abgegeben]);

  const haengeAn = async () => void annahme.haenge(await waehleDateien("Dateien anhängen", "Anhängen"));
  const lege = (e: DragEvent) => {
    setZieht(false);
    const dateien = [...e.dataTransfer.files];
    if (!dateien.length) return;
    e.preventDefault();
    const feld = editor.current;
    const imText = feld?.view.dom.parentElement?.contains(e.target as Node);
    if (feld && imText && dateien.every(istBild)) {
      fuegeBilderEin(feld, dateien, feld.view.posAtCoords({ left: e.clientX, top: e.clientY })?.pos);
    } else void annahme.haenge(dateien);
  };

  const { konto } = felder;
  useEffect(() => {
    if (token) setzeHier(() => konto);
  }, [token, konto]);

  const { haelt } = versand;
  useFokusNachHalt(haelt);

  if (versand.fort) return <Fort text={FORT[versand.fort]} />;
  const ziel: Ziel = {
    gib: versand.gib,
    brichAb: versand.brichAb,
    istEntwurf: brief.istEntwurf(),
    haengeAn,
  };
  const aktion = { aktionen: AKTIONEN, t: ziel };
  return (
    <div
      className="qd-brief"
      inert={haelt}
      aria-busy={haelt}
      onKeyDownCapture={(e) => {
        // Before the editor makes a line break of it. Dialogues lie outside the letter.
        const imBrief = e.currentTarget.contains(e.target as Node);
        if (imBrief && (e.ctrlKey || e.metaKey) && e.key === "Enter" && tasteAus(e, AKTIONEN, ziel))
          e.stopPropagation();
      }}
      onKeyDown={(e) => tasteAus(e, AKTIONEN, ziel)}
      onDragEnter={(e) => e.dataTransfer.types.includes("Files") && setZieht(true)}
      onDragOver={(e) => e.dataTransfer.types.includes("Files") && e.preventDefault()}
      onDragLeave={(e) => verlaesst(e) && setZieht(false)}
      onDropCapture={lege}
    >
      <Ladebalken an={versand.laeuft !== null} />
      <div
        className="qd-brief-taten"
        role="toolbar"
        aria-label="Nachricht"
        // Keys that a click has overtaken are still meant for the text.
        onMouseDown={(e) => e.preventDefault()}
      >
        <Aktionsknopf
          {...aktion}
          name="senden"
          hindernis={!sendbar && zuFrueh("senden")}
          art="haupt"
          mitText
        />
        <Aktionsknopf {...aktion} name="anhaengen" mitText />
        {versand.laeuft && (
          <span className="qd-brief-geht" role="status">
            {versand.laeuft === "senden" ? "Wird gesendet …" : "Wird gespeichert …"}
          </span>
        )}
        <span className="qd-luecke" />
        <Aktionsknopf
          {...aktion}
          name="entwurf"
          hindernis={!sendbar && zuFrueh("sichern")}
          mitText
          className="qd-brief-kurz"
        />
        <Aktionsknopf {...aktion} name="verwerfen" />
      </div>
      {versand.fehler && <Leiste art="fehler">{versand.fehler}</Leiste>}
      <Briefkopf
        felder={felder}
        setze={setze}
        konten={konten}
        editor={editor}
        onKonto={(konto) => {
          signatur.folge(konto);
          setze({ konto });
        }}
      />
      <div className="qd-brief-mitte">
        <Schreibfeld
          name="Text der Nachricht"
          anfang={entwurf.html}
          mittendrin={entwurf.beruehrt}
          onAenderung={brief.merkeBald}
          onDateien={annahme.haenge}
          onEditor={(e) => {
            brief.nimmEditor(e);
            e?.commands.setTextSelection(eigenesEnde(e));
            if (e && entwurf.an) schreibeAb(e);
          }}
          werkzeuge={
            <>
              <Schreibhilfe
                editor={editor}
                frage={schreibfrage}
                umstaende={() => {
                  const { betreff, an, konto } = brief.stand();
                  return { betreff, empfaenger: an, konto };
                }}
              />
              <Signaturwahl alle={signaturen} konto={felder.konto} onWahl={signatur.setze} />
            </>
          }
        />
        <Schreibvorschlag
          editor={editor}
          frage={schreibfrage}
          betreff={() => brief.stand().betreff}
          onBetreff={(betreff) => setze({ betreff })}
        />
      </div>
      <Anlagen
        uebernahme={uebernahme}
        anlagen={felder.anlagen}
        herkunft={bezug(entwurf)}
        kommend={annahme.kommend}
        fehlend={felder.fehlend}
        onVerzicht={(name) => setze((alt) => ({ fehlend: alt.fehlend.filter((n) => n !== name) }))}
        onEntfernen={(weg) => {
          setze((alt) => ({ anlagen: alt.anlagen.filter((a) => a !== weg) }));
          gibFrei([weg]);
        }}
      />
      <div className={klassen("qd-ablage", zieht && "qd-an")} aria-hidden={!zieht}>
        <Ikone name="paperclip" />
        Hier ablegen zum Anhängen — Bilder über dem Text kommen in den Text.
      </div>
    </div>
  );
}
