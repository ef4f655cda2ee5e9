import type { Editor } from "@tiptap/react";
import { darfHin } from "../../grund/reinigen";
import { inselHier } from "./insel";

/** Where a typed address leads. Null: no link goes there. */
export function zielVon(text: string): string | null {
  if (/^(?:\\\\|[a-z]:[\\/])/i.test(text)) {
    const pfad = text.replaceAll("\\", "/").replace(/^(?!\/\/)/, "///");
    return `file:${encodeURI(pfad).replace(/[?#]/g, encodeURIComponent)}`;
  }
  if (!text || darfHin(text)) return text;
  if (/^[a-z][a-z\d+.-]*:(?!\d)/i.test(text)) return null;
  return (text.includes("@") ? "mailto:" : "https://") + text;
}

/** The link at the cursor. */
export interface Verweis {
  /** Empty where there is none yet. */
  href: string;
  /** Makes the selection one, or writes `text`; without a `ziel` it is taken away. The text has the keyboard again. */
  setze: (ziel: string, text: string) => void;
}

function imText(editor: Editor): Verweis {
  const href = (editor.getAttributes("link").href as string | undefined) ?? "";
  return {
    href,
    setze: (ziel, text) => {
      editor.view.focus();
      const kette = editor.chain().extendMarkRange("link");
      if (!ziel) kette.unsetLink();
      else if (editor.state.selection.empty && !href)
        kette.insertContent({ type: "text", text, marks: [{ type: "link", attrs: { href: ziel } }] });
      else kette.setLink({ href: ziel });
      // Whoever types on writes behind it.
      kette.command(({ tr, commands }) => commands.setTextSelection(tr.selection.to)).run();
    },
  };
}

/** The same in a quotation or signature, where the browser edits. */
function inDerInsel(feld: HTMLElement): Verweis {
  const wahl = getSelection()!;
  const bereich = wahl.getRangeAt(0).cloneRange();
  const hier = bereich.commonAncestorContainer;
  const da = (hier instanceof Element ? hier : hier.parentElement)?.closest("a");
  if (da) bereich.selectNodeContents(da);
  return {
    href: da?.getAttribute("href") ?? "",
    setze: (ziel, text) => {
      feld.focus();
      wahl.removeAllRanges();
      wahl.addRange(bereich);
      if (!ziel) document.execCommand("unlink");
      else {
        if (bereich.collapsed) {
          document.execCommand("insertText", false, text);
          for (const _ of text) wahl.modify("extend", "backward", "character");
        }
        document.execCommand("createLink", false, ziel);
      }
      wahl.collapseToEnd();
    },
  };
}

export function verweisHier(editor: Editor): Verweis {
  const insel = inselHier(editor);
  return insel ? inDerInsel(insel) : imText(editor);
}
