import type { Editor } from "@tiptap/react";
import { bereinigen } from "../../grund/reinigen";
import { findeInsel, uebernimmInseln, zitatbeginn } from "../../teile/schreiben/insel";
import type { Entwurf, Signatur } from "../../typen";

export type Modus = Entwurf["modus"];

/** The signatures for an account, its own before the ones for all. */
export function signaturenFuer(alle: readonly Signatur[], konto: string): Signatur[] {
  const eigene = alle.filter((s) => s.konto?.toLowerCase() === konto.toLowerCase());
  return [...eigene, ...alle.filter((s) => !s.konto)];
}

/** The one that a new text begins with. */
export function vorgabe(alle: readonly Signatur[], konto: string, modus: Modus): Signatur | undefined {
  return signaturenFuer(alle, konto).find((s) => (modus === "neu" ? s.standard : s.standardAntwort));
}

export function alsInsel(html: string): string {
  return `<div data-qd-zitat="signatur">${bereinigen(html)}</div>`;
}

/** Puts a signature in the place of the present one, else above the quotation. `schritt`: Ctrl+Z takes it back. */
export function setzeSignatur(editor: Editor, html: string | null, schritt = true): void {
  uebernimmInseln();
  const da = findeInsel(editor, "signatur");
  const { tr, schema, doc } = editor.state;
  if (da) tr.delete(da.stelle, da.stelle + 1);
  if (html !== null) {
    const zitat = findeInsel(editor, "zitat");
    const stelle = da?.stelle ?? (zitat ? zitatbeginn(doc, zitat.stelle) : doc.content.size);
    tr.insert(stelle, schema.nodes.insel!.create({ art: "signatur", html: bereinigen(html) }));
  }
  editor.view.dispatch(tr.setMeta("addToHistory", schritt));
}

/** Whether the signature is one of `alle`, word for word, or was left out on purpose when there is none. */
export function unberuehrt(editor: Editor, alle: readonly Signatur[], ohne: boolean): boolean {
  uebernimmInseln();
  const da = findeInsel(editor, "signatur");
  return da ? alle.some((s) => bereinigen(s.html) === da.html) : ohne;
}
