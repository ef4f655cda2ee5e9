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
import { inInsel, merkeInselstelle } from "./insel";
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

/** Marks also work in the islands, where the browser edits. */
const SCHRIFT = [
  ["bold", "text-b", "Fett (Strg+B)"],
  ["italic", "text-italic", "Kursiv (Strg+I)"],
  ["underline", "text-underline", "Unterstrichen (Strg+U)"],
  ["strike", "text-strikethrough", "Durchgestrichen"],
] as const;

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
  const an = useEditorState({
    editor,
    selector: ({ editor: e }) => ({
      bold: e.isActive("bold"),
      italic: e.isActive("italic"),
      underline: e.isActive("underline"),
      strike: e.isActive("strike"),
      punkte: e.isActive("bulletList"),
      nummern: e.isActive("orderedList"),
      zitat: e.isActive("blockquote"),
      verweis: e.isActive("link"),
      groesse: (e.getAttributes("textStyle").fontSize as string | null) ?? "",
      farbe: (e.getAttributes("textStyle").color as string | null) ?? "",
    }),
  });
  const text = () => editor.chain().focus();
  const frageVerweis = useCallback(() => setVerweis(verweisHier(editor)), [editor]);
  useEffect(() => {
    const taste = (e: KeyboardEvent) => {
      if (!(e.ctrlKey || e.metaKey) || e.key.toLowerCase() !== "k") return;
      if (!editor.view.dom.contains(document.activeElement)) return;
      e.preventDefault();
      frageVerweis();
    };
    addEventListener("keydown", taste);
    return () => removeEventListener("keydown", taste);
  }, [editor, frageVerweis]);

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
        value={GROESSEN.some(([g]) => g === an.groesse) ? an.groesse : ""}
        onChange={(e) => {
          const groesse = e.target.value;
          if (groesse) text().setFontSize(groesse).run();
          else text().unsetFontSize().run();
        }}
      >
        {GROESSEN.map(([wert, name]) => (
          <option key={wert} value={wert}>
            {name}
          </option>
        ))}
      </select>
      {SCHRIFT.map(([marke, symbol, titel]) => (
        <Symbolknopf
          key={marke}
          symbol={symbol}
          titel={titel}
          an={an[marke]}
          onClick={() => {
            if (inInsel()) document.execCommand(marke === "strike" ? "strikeThrough" : marke);
            else text().toggleMark(marke).run();
          }}
        />
      ))}
      <Symbolknopf
        symbol="palette"
        titel="Schriftfarbe"
        an={an.farbe !== ""}
        onClick={(e) =>
          zeigeMenue(
            e,
            FARBEN.map(([farbe, name]) => ({
              text: name,
              an: an.farbe === farbe,
              vorne: <span className="qd-farbpunkt" style={{ background: farbe || "#1c1d21" }} />,
              tu: () => (farbe ? text().setColor(farbe).run() : text().unsetColor().run()),
            })),
          )
        }
      />
      <hr />
      <Symbolknopf
        symbol="list-bullets"
        titel="Aufzählung"
        an={an.punkte}
        onClick={() => void text().toggleBulletList().run()}
      />
      <Symbolknopf
        symbol="list-numbers"
        titel="Nummerierung"
        an={an.nummern}
        onClick={() => void text().toggleOrderedList().run()}
      />
      <Symbolknopf
        symbol="quotes"
        titel="Zitat"
        an={an.zitat}
        onClick={() => void text().toggleBlockquote().run()}
      />
      <hr />
      <Symbolknopf symbol="link" titel="Link (Strg+K)" an={an.verweis} onClick={frageVerweis} />
      <Symbolknopf symbol="image" titel="Bild einfügen" onClick={() => bildwahl.current?.click()} />
      <Symbolknopf
        symbol="text-t-slash"
        titel="Formatierung entfernen"
        onClick={() => void text().clearNodes().unsetAllMarks().run()}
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
        <Diktat merkeStelle={() => (inInsel() ? merkeStelleInInsel : merkeStelle)(editor, onNachtrag)} />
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
