// Pictures and files that come into a text. They take a moment, and what is typed meanwhile stands behind them.

import { Fragment, Slice } from "@tiptap/pm/model";
import { Mapping } from "@tiptap/pm/transform";
import type { Editor, EditorEvents } from "@tiptap/react";
import { befehle } from "../../befehle";
import { absatzHtml, textAusHtml } from "../../grund/text";
import { melde } from "../Meldungen";
import { alsDatenadresse, istBild, nameVon, verkleinert, type Quelle } from "./bilder";
import { inselHier, merkeInselstelle, teileInsel } from "./insel";
import { warteAuf } from "./unterwegs";
import { einzufuegen, kopiertesHtml, zeilenAlsAbsaetze } from "./zwischenablage";

/** Where something will stand that isn't there yet. */
interface Stelle {
  bild: (src: string, alt: string) => void;
  text: (text: string) => void;
  /** Where there can be more than words and pictures. */
  html?: (html: string) => void;
  /** Nothing more comes there. */
  lass?: () => void;
}

function bildknoten(src: string, alt: string): HTMLImageElement {
  const bild = document.createElement("img");
  bild.src = src;
  bild.alt = alt;
  return bild;
}

/** Takes what comes when the text has been left, as HTML. */
export type Nachtrag = (html: string) => void;

function stelleImText(editor: Editor, ort?: number, onNachtrag?: Nachtrag): Required<Stelle> {
  let { from, to } = ort === undefined ? editor.state.selection : { from: ort, to: ort };
  const folge = ({ transaction: { mapping } }: EditorEvents["transaction"]) => {
    from = mapping.map(from, -1);
    to = Math.max(from, mapping.map(to, -1));
  };
  editor.on("transaction", folge);
  const setze = (was: Slice) => {
    const tr = editor.state.tr.replaceRange(from, to, was);
    const dahinter = tr.mapping.map(to);
    editor.view.dispatch(tr.setMeta("uiEvent", "paste"));
    from = to = dahinter; // of several each follows the last
  };
  const { schema } = editor;
  return {
    bild(src, alt) {
      if (editor.isDestroyed) onNachtrag?.(`<p>${bildknoten(src, alt).outerHTML}</p>`);
      else setze(new Slice(Fragment.from(schema.nodes.image!.create({ src, alt })), 0, 0));
    },
    text(text) {
      if (editor.isDestroyed) onNachtrag?.(absatzHtml(text));
      else setze(zeilenAlsAbsaetze(text, editor.state.doc.resolve(from)));
    },
    html(html) {
      if (editor.isDestroyed) return onNachtrag?.(einzufuegen(html));
      const { selection } = editor.state;
      const woanders = selection.from !== from || selection.to !== to;
      editor.commands.setTextSelection({ from, to });
      const mitgezogen = new Mapping();
      const zaehle = ({ transaction }: EditorEvents["transaction"]) =>
        mitgezogen.appendMapping(transaction.mapping);
      editor.on("transaction", zaehle);
      editor.view.pasteHTML(html);
      editor.off("transaction", zaehle);
      if (woanders)
        editor.view.dispatch(editor.state.tr.setSelection(selection.map(editor.state.doc, mitgezogen)));
    },
    lass: () => void editor.off("transaction", folge),
  };
}

/** In a quotation or signature, where the browser edits. */
function stelleInInsel(): Stelle {
  const schreibe = merkeInselstelle();
  return {
    bild: (src, alt) => void schreibe(bildknoten(src, alt)),
    text: (text) => void schreibe(text),
  };
}

async function inhaltVon(bild: Quelle): Promise<string> {
  if (typeof bild !== "string") return alsDatenadresse(bild);
  const { art, daten } = await befehle.anhang_von_platte({ pfad: bild });
  return `data:${art};base64,${daten}`;
}

async function setzeBilder(stelle: Stelle, bilder: readonly Quelle[]): Promise<boolean> {
  let alle = true;
  for (const bild of bilder) {
    const name = nameVon(bild);
    try {
      stelle.bild(await verkleinert(await inhaltVon(bild)), name);
    } catch {
      melde(`„${name}“ ist kein lesbares Bild.`, "fehler");
      alle = false;
    }
  }
  return alle;
}

/** Puts images at the cursor, or at `ort`. */
export function fuegeBilderEin(editor: Editor, dateien: readonly File[], ort?: number): void {
  const insel = ort === undefined ? inselHier(editor) : null;
  const stelle = insel ? stelleInInsel() : stelleImText(editor, ort);
  (insel ?? editor.view).focus();
  warteAuf(setzeBilder(stelle, dateien), stelle.lass);
}

/** A picture whose address the window's engine has taken away: word processors name files of their own. */
const NAMENLOS = /<img\b(?![^>]*\ssrc=)[^>]*>/gi;
/** So long a text waits for its pictures, in milliseconds. */
const GEDULD = 3000;
const OHNE_BILDER = "Bilder in diesem Text kommen nicht mit. Kopiere sie einzeln.";

/** The engine leaves links the way into the web alone. */
const LINK = /<a\b[^>]*>/gi;
const OHNE_ZIEL = /<a\b(?![^>]*\shref=)[^>]*>/i;

const baldOderNichts = (gefragt: Promise<string[]>): Promise<string[]> =>
  Promise.race([gefragt.catch(() => []), new Promise<[]>((fertig) => setTimeout(fertig, GEDULD, []))]);

async function mitZielen(html: string): Promise<string> {
  if (!OHNE_ZIEL.test(html)) return html;
  const ziele = await baldOderNichts(befehle.kopierte_verweise());
  if (ziele.length !== html.match(LINK)!.length) return html;
  let stelleDesLinks = 0;
  return html.replace(LINK, (link) => {
    const ziel = ziele[stelleDesLinks++]!.replaceAll("&", "&amp;").replaceAll('"', "&quot;");
    return ziel && OHNE_ZIEL.test(link) ? `<a href="${ziel}"${link.slice(2)}` : link;
  });
}

/** Text with all that belongs to it. Its pictures come in the same order with the other form in which it is offered. */
async function setzeGanz(stelle: Required<Stelle>, kopiert: string): Promise<boolean> {
  const html = await mitZielen(kopiert);
  const ohneAdresse = html.match(NAMENLOS) ?? [];
  const bilder = ohneAdresse.length ? await baldOderNichts(befehle.kopierte_bilder()) : [];
  const passt = bilder.length === ohneAdresse.length;
  const adressen = passt ? await Promise.all(bilder.map((b) => b && verkleinert(b).catch(() => ""))) : [];
  let stelleDesBildes = 0;
  const mitAdresse = (bild: string) => {
    const adresse = adressen[stelleDesBildes++];
    return adresse ? bild.replace(/^<img/i, `$& src="${adresse}"`) : "";
  };
  stelle.html(html.replace(NAMENLOS, mitAdresse));
  if (!passt || adressen.includes("")) melde(OHNE_BILDER, "fehler");
  return true;
}

/** Among somebody else's lines and points, one's own would pass for these, and change their numbers. */
const hatZeilen = (kopiertes: string): boolean =>
  /<(?:table|li|hr)\b/.test(kopiertes) || textAusHtml(kopiertes).trim().includes("\n");

const PFADE = /^((file:\/)?\/[^\r\n]+(\r?\n|$))+$/;

/** Takes files that are no pictures. False when one of them doesn't come. */
export type Annehmer = (dateien: readonly Quelle[]) => Promise<boolean>;

/**
 * Takes pasted pictures and files. False when there is text: office programs add a picture of what they copy, and the
 * text is worth more.
 */
export function fuegeKopiertesEin(
  editor: Editor,
  e: ClipboardEvent,
  nimmDateien?: Annehmer,
  onNachtrag?: Nachtrag,
): boolean {
  const ablage = e.clipboardData!;
  const html = ablage.getData("text/html");
  const text = ablage.getData("text/plain") || ablage.getData("text/uri-list") || textAusHtml(html);
  // Some file managers offer the paths as text as well. A picture that was copied here is whole.
  if ((text.trim() && !PFADE.test(text)) || /<img[^>]+src="data:/i.test(html)) {
    const hatBilder = html.search(NAMENLOS) >= 0;
    const dazwischen = inselHier(editor) && hatZeilen(kopiertesHtml(html) || text) && teileInsel();
    if (!dazwischen && ((!hatBilder && !OHNE_ZIEL.test(html)) || !e.isTrusted)) return false;
    if (inselHier(editor)) {
      if (hatBilder) melde(OHNE_BILDER, "fehler");
      return false;
    }
    const hier = stelleImText(editor, undefined, onNachtrag);
    if (html) warteAuf(setzeGanz(hier, html), hier.lass);
    else {
      hier.text(text);
      hier.lass();
    }
    return true;
  }
  const stelle = inselHier(editor) ? stelleInInsel() : stelleImText(editor, undefined, onNachtrag);
  const nimm = async (dateien: readonly Quelle[]) => {
    const andere = dateien.filter((d) => !istBild(d));
    if (!nimmDateien && andere.length) stelle.text(andere.map(nameVon).join(", "));
    const [alle, alleBilder] = await Promise.all([
      andere.length ? nimmDateien?.(andere) : true,
      setzeBilder(stelle, dateien.filter(istBild)),
    ]);
    return alle !== false && alleBilder;
  };
  // The window's engine shows a page neither pictures nor files. The program looks for them, when the user pastes.
  const frage = async () => {
    const { dateien, bild } = await befehle.kopiertes();
    if (bild) stelle.bild(await verkleinert(bild), "Bild");
    else if (!dateien.length && text) stelle.text(text);
    else if (!dateien.length && html && !editor.isDestroyed) editor.view.pasteHTML(html); // a picture that is only named
    return nimm(dateien);
  };
  if (ablage.files.length) warteAuf(nimm([...ablage.files]), stelle.lass);
  else if (e.isTrusted) warteAuf(frage(), stelle.lass);
  return true;
}
