import Image from "@tiptap/extension-image";
import { BackgroundColor, Color, FontFamily, FontSize, TextStyle } from "@tiptap/extension-text-style";
import { AllSelection, Selection } from "@tiptap/pm/state";
import { EditorContent, useEditor, type Editor, type FocusPosition } from "@tiptap/react";
import StarterKit from "@tiptap/starter-kit";
import { useEffect, useRef, type ReactNode } from "react";
import { GEMACH } from "../../grund/briefbilder";
import { darfHin } from "../../grund/reinigen";
import { absatzHtml } from "../../grund/text";
import { Absatzform } from "./absatzform";
import { Adresslinks } from "./adresslinks";
import { fuegeKopiertesEin, type Annehmer, type Nachtrag } from "./einfuegen";
import { Hochgestellt, Listenbeginn, Schrittgrenze, Tiefgestellt } from "./eingabe";
import { Einzug } from "./einzug";
import { useErtraegliches } from "./ertragen";
import { Insel } from "./insel";
import { entferneQuerwahl, Querwahl } from "./querwahl";
import { alsDokument, WIE_GESCHRIEBEN } from "./stueckweise";
import { Werkzeuge } from "./Werkzeuge";
import { Zeilen } from "./zeilen";
import { Zeilenende } from "./zeilenende";
import { alsZeilen, einzufuegen, mitListenbeginn, zeilenAlsAbsaetze } from "./zwischenablage";
import "./Schreibfeld.css";

const ERWEITERUNGEN = [
  StarterKit.configure({
    code: false,
    codeBlock: false,
    heading: { levels: [1, 2, 3] },
    link: {
      autolink: false,
      openOnClick: false,
      defaultProtocol: "https",
      isAllowedUri: (ziel) => !ziel || darfHin(ziel),
    },
  }),
  TextStyle,
  Color,
  FontFamily,
  FontSize,
  BackgroundColor,
  Absatzform,
  Image.configure({ inline: true, allowBase64: true, HTMLAttributes: GEMACH }),
  Insel,
  Einzug,
  Adresslinks,
  Zeilen,
  Zeilenende,
  Listenbeginn,
  Schrittgrenze,
  Hochgestellt,
  Tiefgestellt,
  Querwahl,
];

/** Puts the cursor into the text, where it was or at `ort`, ready for the very next key. */
export function schreibeAb(editor: Editor, ort: FocusPosition = null): void {
  editor.commands.focus(ort);
  // The command itself waits for the next frame, and a fast typist's first letter would go elsewhere.
  editor.view.focus();
}

interface SchreibfeldEigenschaften {
  name: string;
  /** HTML to begin with; later changes of it are ignored. */
  anfang: string;
  /** An editor has written it, and somebody may go on in the middle of it. */
  mittendrin?: boolean;
  /** Pasted text keeps its typeface: there is none around it to take on. */
  mitSchrift?: boolean;
  onEditor?: (editor: Editor | null) => void;
  onAenderung?: () => void;
  /** Pasted files that are no images. */
  onDateien?: Annehmer;
  /** What was dictated or pasted and comes when this field has gone. */
  onNachtrag?: Nachtrag;
  /** Further tools at the right. */
  werkzeuge?: ReactNode;
}

/** Rich text, shown as its reader will see it: on white, in both themes. */
export function Schreibfeld(p: SchreibfeldEigenschaften) {
  const aktuell = useRef(p);
  const mittlereTaste = useRef(false);
  aktuell.current = p;
  const blatt = useRef<HTMLDivElement>(null);
  const anfang = useErtraegliches(p.anfang, () =>
    [...blatt.current!.querySelectorAll("img")].every((bild) => bild.complete || bild.loading === "lazy"),
  );
  const editor = useEditor({
    extensions: ERWEITERUNGEN,
    onBeforeCreate: ({ editor: neu }) => {
      neu.options.content = alsDokument(anfang, neu.schema, p.mittendrin ? WIE_GESCHRIEBEN : {}).toJSON();
    },
    enableInputRules: [Listenbeginn],
    enablePasteRules: ["link"],
    onUpdate: () => aktuell.current.onAenderung?.(),
    editorProps: {
      attributes: { class: "qd-schreibfeld-text", "aria-label": p.name, role: "textbox", lang: "de" },
      transformPastedHTML: (html) => einzufuegen(html, p.mitSchrift),
      transformPasted: mitListenbeginn,
      clipboardTextParser: zeilenAlsAbsaetze,
      clipboardTextSerializer: alsZeilen,
    },
  });

  // They stand since the editor was made. Made anew once it is in the page, a long quotation is laid out twice.
  editor.createNodeViews = () => undefined;

  useEffect(() => {
    // Lets the extensions complete the text now. WebKit would do it in the middle of the first focus,
    // and what the user has not touched must not count as changed, nor be taken back.
    editor.view.dispatch(editor.state.tr.setMeta("preventUpdate", true).setMeta("addToHistory", false));
    // A table alone has no place for the cursor. So all of it was selected, and the first key would replace it.
    const { doc, selection, tr } = editor.state;
    if (selection instanceof AllSelection) editor.view.dispatch(tr.setSelection(Selection.atEnd(doc)));
    aktuell.current.onEditor?.(editor);
    return () => aktuell.current.onEditor?.(null);
  }, [editor]);

  return (
    <div ref={blatt} className="qd-schreibfeld">
      <EditorContent
        editor={editor}
        className="qd-schreibfeld-blatt"
        onKeyDownCapture={() => (mittlereTaste.current = false)}
        onMouseDownCapture={(e) => (mittlereTaste.current = e.button === 1)}
        onPasteCapture={(e) => {
          // It inserts what is selected, where it clicks. The event knows neither, and tells what was copied last.
          if (mittlereTaste.current) return e.stopPropagation();
          entferneQuerwahl(editor.view);
          const { onDateien, onNachtrag } = aktuell.current;
          if (!fuegeKopiertesEin(editor, e.nativeEvent, onDateien, onNachtrag)) return;
          e.preventDefault();
          e.stopPropagation();
        }}
        onMouseDown={(e) => {
          // The empty part of the sheet belongs to the text as well.
          if (e.target !== e.currentTarget) return;
          e.preventDefault();
          schreibeAb(editor, "end");
        }}
      />
      <Werkzeuge editor={editor} onNachtrag={(text) => aktuell.current.onNachtrag?.(absatzHtml(text))}>
        {p.werkzeuge}
      </Werkzeuge>
    </div>
  );
}
