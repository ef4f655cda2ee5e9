import { Fragment } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";
import type { Editor } from "@tiptap/react";
import { bereinigen } from "../../grund/reinigen";
import { textAusHtml } from "../../grund/text";
import { findeInsel, uebernimmInseln, zitatbeginn } from "../../teile/schreiben/insel";
import type { Entwurf, Signatur } from "../../typen";
import { letzteStelle } from "./eigentext";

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

const GRUSS =
  /^(?:(?:mit )?(?:\p{L}+en? ){0,3}gr[uü](?:ß|ss)e?n?(?!\p{L})|(?:\p{L}+ ){0,2}(?:regards|wishes)(?!\p{L})|(?:mfg|lg|vg|hochachtungsvoll|herzlichst)(?!\p{L}))/iu;

/** Whether a line is a greeting, perhaps with more behind it. */
export const istGruss = (zeile: string): boolean => zeile.length < 60 && GRUSS.test(zeile);

const worte = (text: string): string => ` ${(text.toLowerCase().match(/[\p{L}\d]+/gu) ?? []).join(" ")} `;

/** Whether a signature says what stands in a line: one greeting is as good as another, and "Anna" is in "Anna Berg". */
function sagtSie(signatur: readonly string[]): (zeile: string) => boolean {
  const gruesst = signatur.some(istGruss);
  return (zeile) => {
    const gruss = istGruss(zeile) ? GRUSS.exec(zeile)![0] : "";
    const rest = worte(zeile.slice(gruss.length));
    return (!gruss || gruesst) && (!rest.trim() || signatur.some((da) => worte(da).includes(rest)));
  };
}

/**
 * The closing that a letter came with, from its greeting on, stands there once: what the signature below says as well goes.
 * The signature knows what it stands for, and gives it back when it goes. The letter's first line stays.
 */
function endeEinmal(tr: Transaction, stelle: number): void {
  const { text, orte } = letzteStelle(tr.doc, stelle);
  if (!text.trim()) return;
  const inSignatur = sagtSie(textAusHtml(tr.doc.nodeAt(stelle)!.attrs.html as string).split("\n"));
  const eigene = text.split("\n");
  let umbruch = text.length;
  let ab: number | null = null;
  let beginnt = false;
  while (!beginnt && eigene.length > 1) {
    const zeile = eigene.pop()!;
    umbruch -= zeile.length + 1;
    beginnt = istGruss(zeile);
    if (!inSignatur(zeile)) break;
    if (zeile.trim()) ab = umbruch;
  }
  if (!beginnt || ab === null) return;
  const statt = tr.doc.slice(orte[ab + 1]!, stelle).content.toJSON() as unknown;
  tr.setNodeAttribute(stelle, "statt", statt).delete(orte[ab]!, stelle);
}

/** Letters that came with a closing. What somebody has typed himself stays, whatever the signature says. */
const kamMitSchluss = new WeakSet<Editor>();

/** For a letter that came with a text. Nobody has changed it by that. */
export function beginneMitSignatur(editor: Editor): void {
  const da = findeInsel(editor, "signatur");
  const { tr } = editor.state;
  if (da) endeEinmal(tr, da.stelle);
  if (!tr.docChanged) return;
  kamMitSchluss.add(editor);
  editor.view.dispatch(tr.setMeta("addToHistory", false).setMeta("preventUpdate", true));
}

/** Puts a signature in the place of the present one, else above the quotation. `schritt`: Ctrl+Z takes it back. */
export function setzeSignatur(editor: Editor, html: string | null, schritt = true): void {
  uebernimmInseln();
  const da = findeInsel(editor, "signatur");
  const { tr, schema, doc } = editor.state;
  if (da)
    tr.replaceWith(da.stelle, da.stelle + 1, Fragment.fromJSON(schema, doc.nodeAt(da.stelle)!.attrs.statt));
  if (html !== null) {
    const zitat = findeInsel(editor, "zitat");
    const ueberZitat = zitat ? zitatbeginn(doc, zitat.stelle) : doc.content.size;
    const stelle = da ? tr.mapping.map(da.stelle + 1) : ueberZitat;
    tr.insert(stelle, schema.nodes.insel!.create({ art: "signatur", html: bereinigen(html) }));
    if (kamMitSchluss.has(editor)) endeEinmal(tr, stelle);
  }
  editor.view.dispatch(tr.setMeta("addToHistory", schritt));
}

/** Whether the signature is one of `alle`, word for word, or was left out on purpose when there is none. */
export function unberuehrt(editor: Editor, alle: readonly Signatur[], ohne: boolean): boolean {
  uebernimmInseln();
  const da = findeInsel(editor, "signatur");
  return da ? alle.some((s) => bereinigen(s.html) === da.html) : ohne;
}
