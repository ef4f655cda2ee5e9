import { useEditorState, type Editor, type EditorEvents } from "@tiptap/react";
import { useCallback, useEffect, useRef, useState, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { Dialog } from "../Dialog";
import { Diktat, eingepasst } from "../diktat/Diktat";
import { Textfeld } from "../Feld";
import { Knopf, Symbolknopf } from "../Knopf";
import { zeigeMenue } from "../Menue";
import { istBild } from "./bilder";
import { fuegeBilderEin } from "./einfuegen";
import { gehtHier, gestalte, useCursorort, type Gestaltung } from "./gestalten";
import { inselHier, merkeInselstelle } from "./insel";
import { verweisHier, zielVon, type Verweis } from "./verweis";

const GROESSEN = [
  ["9pt", "Klein"],
  ["", "Normal"],
  ["14pt", "Groß"],
  ["18pt", "Sehr groß"],
] as const;

const FARBEN = [
  ["", "Schwarz"],
  ["#5f626c", "Grau"],
  ["#b3261e", "Rot"],
  ["#b45309", "Orange"],
  ["#1f7a3d", "Grün"],
  ["#1d5fb4", "Blau"],
  ["#5b43c9", "Violett"],
] as const;

const SCHRIFT = [
  ["bold", "text-b", "Fett (Strg+B)"],
  ["italic", "text-italic", "Kursiv (Strg+I)"],
  ["underline", "text-underline", "Unterstrichen (Strg+U)"],
  ["strike", "text-strikethrough", "Durchgestrichen"],
] as const;

const ABSATZ = [
  ["bulletList", "list-bullets", "Aufzählung"],
  ["orderedList", "list-numbers", "Nummerierung"],
  ["blockquote", "quotes", "Zitat"],
] as const;

const ZEIGBARE = [...SCHRIFT, ...ABSATZ].map(([was]) => was as string).concat("link");

const TASTEN: Partial<Record<string, Gestaltung>> = { b: "bold", i: "italic", u: "underline" };

type Schreiber = (text: string) => void;

/**
 * Remembers where the cursor stands, behind a selection, and writes there later. Who types elsewhere by then keeps
 * his own cursor.
 */
function merkeStelle(editor: Editor, onNachtrag?: Schreiber): Schreiber {
  let stelle = editor.state.selection.to;
  const folge = ({ transaction }: EditorEvents["transaction"]) =>
    void (stelle = transaction.mapping.map(stelle, -1));
  editor.on("transaction", folge);
  return (text) => {
    editor.off("transaction", folge);
    if (editor.isDestroyed) return onNachtrag?.(text);
    const { doc, selection } = editor.state;
    // Where another text has taken the place of all, no line may be left there.
    if (!doc.resolve(stelle).parent.isTextblock) stelle = selection.to;
    const ort = doc.resolve(stelle);
    const davor = doc.textBetween(ort.start(), stelle, "", "\n");
    const danach = doc.textBetween(stelle, ort.end(), "", "\n");
    editor.commands.insertContentAt(
      stelle,
      { type: "text", text: eingepasst(davor, text, danach) },
      { updateSelection: selection.to === stelle },
    );
  };
}

/** The same in a quotation or signature, where the browser edits. */
function merkeStelleInInsel(editor: Editor, onNachtrag?: Schreiber): Schreiber {
  const schreibe = merkeInselstelle();
  return (text) => {
    if (!schreibe(eingepasst("", text, ""))) merkeStelle(editor, onNachtrag)(text);
  };
}

export function Werkzeuge({
  editor,
  onNachtrag,
  children,
}: {
  editor: Editor;
  onNachtrag?: Schreiber;
  children?: ReactNode;
}) {
  const bildwahl = useRef<HTMLInputElement>(null);
  const [verweis, setVerweis] = useState<Verweis | null>(null);
  const ort = useCursorort(editor);
  const stand = useEditorState({
    editor,
    selector: ({ editor: e }) => ({
      an: ZEIGBARE.filter((was) => e.isActive(was)),
      groesse: (e.getAttributes("textStyle").fontSize as string | null) ?? "",
      farbe: (e.getAttributes("textStyle").color as string | null) ?? "",
    }),
  });
  const hier = ort === "text" ? stand : null;
  const frageVerweis = useCallback(() => setVerweis(verweisHier(editor)), [editor]);
  useEffect(() => {
    const taste = (e: KeyboardEvent) => {
      if (!(e.ctrlKey || e.metaKey) || !editor.view.dom.contains(document.activeElement)) return;
      const name = e.key.toLowerCase();
      // The editor has taken those for its own text.
      const was = !e.defaultPrevented && !e.shiftKey && !e.altKey && TASTEN[name];
      if (was) gestalte(editor, was);
      else if (name !== "k") return;
      else if (ort !== "quer") frageVerweis();
      e.preventDefault();
    };
    addEventListener("keydown", taste);
    return () => removeEventListener("keydown", taste);
  }, [editor, ort, frageVerweis]);

  const knopf = ([was, symbol, titel]: readonly [Gestaltung, string, string]) => (
    <Symbolknopf
      key={was}
      symbol={symbol}
      titel={titel}
      an={hier?.an.includes(was) ?? false}
      disabled={!gehtHier(ort, was)}
      onClick={() => gestalte(editor, was)}
    />
  );

  return (
    <div
      className="qd-werkzeuge"
      role="toolbar"
      aria-label="Text gestalten"
      // The text keeps the focus and its selection.
      onMouseDown={(e) => {
        if (!(e.target instanceof HTMLSelectElement)) e.preventDefault();
      }}
    >
      <select
        className="qd-eingabe"
        aria-label="Schriftgröße"
        title="Schriftgröße"
        value={GROESSEN.find(([g]) => g === hier?.groesse)?.[0] ?? ""}
        disabled={!gehtHier(ort, "fontSize")}
        onChange={(e) => gestalte(editor, "fontSize", e.target.value)}
      >
        {GROESSEN.map(([wert, name]) => (
          <option key={wert} value={wert}>
            {name}
          </option>
        ))}
      </select>
      {SCHRIFT.map(knopf)}
      <Symbolknopf
        symbol="palette"
        titel="Schriftfarbe"
        an={Boolean(hier?.farbe)}
        disabled={!gehtHier(ort, "color")}
        onClick={(e) =>
          zeigeMenue(
            e,
            FARBEN.map(([farbe, name]) => ({
              text: name,
              an: hier?.farbe === farbe,
              vorne: <span className="qd-farbpunkt" style={{ background: farbe || "#1c1d21" }} />,
              tu: () => gestalte(editor, "color", farbe),
            })),
          )
        }
      />
      <hr />
      {ABSATZ.map(knopf)}
      <hr />
      <Symbolknopf
        symbol="link"
        titel="Link (Strg+K)"
        an={hier?.an.includes("link") ?? false}
        disabled={ort === "quer"}
        onClick={frageVerweis}
      />
      <Symbolknopf
        symbol="image"
        titel="Bild einfügen"
        disabled={ort === "quer"}
        onClick={() => bildwahl.current?.click()}
      />
      <Symbolknopf
        symbol="text-t-slash"
        titel="Formatierung entfernen"
        disabled={!gehtHier(ort, "schlicht")}
        onClick={() => gestalte(editor, "schlicht")}
      />
      <input
        ref={bildwahl}
        type="file"
        accept="image/png,image/jpeg,image/gif,image/webp,image/bmp"
        multiple
        hidden
        onChange={(e) => {
          fuegeBilderEin(editor, [...(e.target.files ?? [])].filter(istBild));
          e.target.value = "";
        }}
      />
      <span className="qd-werkzeuge-rechts">
        <Diktat
          merkeStelle={() => (inselHier(editor) ? merkeStelleInInsel : merkeStelle)(editor, onNachtrag)}
        />
        {children}
      </span>
      {verweis && <Verweisdialog verweis={verweis} onSchliessen={() => setVerweis(null)} />}
    </div>
  );
}

function Verweisdialog({ verweis, onSchliessen }: { verweis: Verweis; onSchliessen: () => void }) {
  const [adresse, setAdresse] = useState(verweis.href);
  const [fehler, setFehler] = useState("");
  const setze = (wert: string) => {
    const text = wert.trim();
    const ziel = zielVon(text);
    if (ziel === null) return setFehler("Dorthin kann kein Link führen.");
    // The text gets the keys that follow.
    flushSync(onSchliessen);
    verweis.setze(ziel, text);
  };
  return (
    <Dialog
      titel="Link"
      onSchliessen={onSchliessen}
      onSenden={() => setze(adresse)}
      fuss={
        <>
          {verweis.href && (
            <Knopf art="leise" className="qd-dialog-sonst" onClick={() => setze("")}>
              Link entfernen
            </Knopf>
          )}
          <Knopf onClick={onSchliessen}>Abbrechen</Knopf>
          <Knopf art="haupt" type="submit">
            Übernehmen
          </Knopf>
        </>
      }
    >
      <Textfeld
        name="Adresse"
        data-fokus
        placeholder="https://"
        fehler={fehler}
        wert={adresse}
        onWert={(wert) => {
          setAdresse(wert);
          setFehler("");
        }}
      />
    </Dialog>
  );
}
