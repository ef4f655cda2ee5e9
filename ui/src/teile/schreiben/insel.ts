import { closeHistory } from "@tiptap/pm/history";
import { TextSelection } from "@tiptap/pm/state";
import { Node, type Editor } from "@tiptap/react";
import { gemachBriefbilder } from "../../grund/briefbilder";
import { trenneEndloses } from "../../grund/endlos";
import { fuehreSchritte, schrittfolge } from "../../grund/schritte";
import { bereinigen } from "../../grund/reinigen";
import { pfeilImInhalt, tabImInhalt, zelleUm } from "./einzug";
import { amRand, geheAusInsel, geheInInsel, gleicheAn, springeAn } from "./inselrand";
import { teileBei } from "./teilen";
import { kopiertesHtml, zeilenAlsText } from "./zwischenablage";

/** What only stands as it came, like a box with a frame around it, is treated as a table. */
export type Inselart = "zitat" | "signatur" | "tabelle";

/** Islands whose text has been changed but not yet taken over into the document. */
const offene = new Set<() => void>();

/** Call before reading the document: what was typed in an island a moment ago is part of it then. */
export function uebernimmInseln(): void {
  for (const u of [...offene]) u();
}

export const inselUm = (ort: globalThis.Node | null): HTMLElement | null =>
  (ort instanceof Element ? ort : ort?.parentElement)?.closest<HTMLElement>(".qd-insel") ?? null;

/** What is edited where the cursor is, if that is one. It stays there while a menu has the keyboard. */
export function inselHier({ view }: Editor): HTMLElement | null {
  const wahl = getSelection();
  const insel = wahl?.rangeCount ? inselUm(wahl.getRangeAt(0).commonAncestorContainer) : null;
  return view.dom.contains(insel) ? (insel!.firstElementChild as HTMLElement) : null;
}

/** Remembers where the cursor stands in one, and writes or puts something there later. False when that has gone. */
export function merkeInselstelle(): (was: string | Element) => boolean {
  const stelle = getSelection()!.getRangeAt(0).cloneRange();
  stelle.collapse(false);
  return (was) => {
    const wahl = getSelection()!;
    const jetzt = inselUm(wahl.focusNode) ? wahl.getRangeAt(0) : null;
    const hier = jetzt?.endContainer === stelle.endContainer && jetzt.endOffset === stelle.endOffset;
    if (hier && typeof was === "string") {
      wahl.collapseToEnd();
      return document.execCommand("insertText", false, was);
    }
    if (!stelle.startContainer.isConnected) return false;
    const cursor = hier ? stelle : jetzt?.cloneRange();
    stelle.startContainer.dispatchEvent(new InputEvent("beforeinput", { bubbles: true }));
    // The browser's own command would tear a paragraph apart for a picture.
    stelle.insertNode(typeof was === "string" ? document.createTextNode(was) : was);
    stelle.collapse(false);
    // WebKit would leave it in the first half of a text that was parted.
    if (cursor)
      wahl.setBaseAndExtent(cursor.startContainer, cursor.startOffset, cursor.endContainer, cursor.endOffset);
    stelle.startContainer.dispatchEvent(new Event("input", { bubbles: true }));
    return true;
  };
}

function element(art: Inselart, html: string): HTMLElement {
  const e = document.createElement(art === "zitat" ? "blockquote" : "div");
  // A table is known by itself.
  if (art !== "tabelle" || !html.startsWith("<table"))
    e.setAttribute("data-qd-zitat", art === "zitat" ? "" : art);
  e.innerHTML = gemachBriefbilder(bereinigen(html));
  trenneEndloses(e);
  return e;
}

const teiler = new WeakMap<Element, () => boolean>();
/** Opens a line of one's own in a quotation, in place of what is selected there. False where there can be none. */
export const teileInsel = (): boolean => teiler.get(document.activeElement!)?.() ?? false;

/** So many characters the page lays out in a moment. */
const STUECK = 8_000;
/** Milliseconds until the next ones, when nobody types. */
const PAUSE = 50;
const TIPPPAUSE = 600;

let getippt = 0;
addEventListener("keydown", () => (getippt = performance.now()), true);

/** Moves what is in an element to another one, in pieces of about that length. */
function* ziehUm(von: ParentNode, nach: ParentNode): Generator<void, void, void> {
  let laenge = 0;
  for (let kind = von.firstChild; kind; kind = von.firstChild) {
    const lang = kind.textContent?.length ?? 0;
    if (lang > STUECK && kind instanceof Element) {
      const huelle = kind.cloneNode(false) as Element;
      nach.append(huelle);
      yield* ziehUm(kind, huelle);
      kind.remove();
    } else {
      nach.append(kind);
      laenge += lang + 1;
      if (laenge < STUECK) continue;
      laenge = 0;
      yield;
    }
  }
}

/**
 * To lay out a long quotation takes the page half a second. So it comes in pieces, and one can write above it
 * meanwhile. What is answered brings the rest at once, or with `false` never.
 */
function fuelleNachUndNach(ziel: HTMLElement): (rest?: boolean) => void {
  if ((ziel.textContent?.length ?? 0) <= STUECK) return () => undefined;
  const ganzes = document.createDocumentFragment();
  ganzes.append(...ziel.childNodes);
  const stuecke = ziehUm(ganzes, ziel);
  stuecke.next();
  const weiter = () => {
    const tippt = getippt + TIPPPAUSE - performance.now();
    if (tippt > 0 || !stuecke.next().done) uhr = setTimeout(weiter, Math.max(tippt, PAUSE));
  };
  let uhr = setTimeout(weiter, TIPPPAUSE);
  return (rest = true) => {
    clearTimeout(uhr);
    if (rest) for (const _ of stuecke);
    else stuecke.return();
  };
}

/**
 * A block whose HTML stays as it came: quoted mail, signatures and tables from other programs
 * would lose their form in the editor's own elements. The browser edits the text inside.
 */
export const Insel = Node.create({
  name: "insel",
  group: "block",
  atom: true,
  // A selected node would be replaced by the next key.
  selectable: false,
  addAttributes: () => ({
    art: { default: "zitat", rendered: false },
    html: { default: "", rendered: false },
  }),
  parseHTML: () => [
    {
      tag: "[data-qd-zitat]",
      priority: 100,
      getAttrs: (e) => ({
        art: /^(signatur|tabelle)$/.exec(e.getAttribute("data-qd-zitat")!)?.[0] ?? "zitat",
        html: e.innerHTML,
      }),
    },
    { tag: "table", priority: 100, getAttrs: (e) => ({ art: "tabelle", html: e.outerHTML }) },
  ],
  renderHTML: ({ node }) => element(node.attrs.art as Inselart, node.attrs.html as string),
  // Before the editor's own keys.
  priority: 1000,
  addKeyboardShortcuts: () => ({
    Backspace: ({ editor }) => geheInInsel(editor, -1),
    "Mod-Backspace": ({ editor }) => geheInInsel(editor, -1),
    Delete: ({ editor }) => geheInInsel(editor, 1),
    "Mod-Delete": ({ editor }) => geheInInsel(editor, 1),
    "Mod-Home": ({ editor }) => springeAn(editor, "start"),
    "Mod-End": ({ editor }) => springeAn(editor, "end"),
  }),
  addNodeView:
    () =>
    ({ node, editor, getPos }) => {
      const dom = document.createElement("div");
      dom.className = `qd-insel qd-insel-${node.attrs.art as Inselart}`;
      const inhalt = element(node.attrs.art as Inselart, node.attrs.html as string);
      inhalt.contentEditable = "true";
      // The editor shows line ends and blanks as they are, and the browser would type such. Readers see neither.
      inhalt.style.whiteSpace = "normal";
      dom.append(inhalt);
      const fuelle = fuelleNachUndNach(inhalt);
      // Whoever changes it, or prints it, has all of it before.
      const ganz = () => fuelle();
      inhalt.addEventListener("focusin", ganz);
      inhalt.addEventListener("keydown", tabImInhalt);
      inhalt.addEventListener("keydown", pfeilImInhalt);
      inhalt.addEventListener("keydown", (e) => {
        if (!(e.ctrlKey || e.metaKey) || e.altKey || e.key.toLowerCase() !== "a") return;
        // The browser selects all as well, but on a busy machine the editor puts its old cursor back.
        e.preventDefault();
        uebernimm();
        editor.chain().selectAll().focus().run();
      });
      inhalt.addEventListener("keydown", (e) => {
        const stelle = getPos();
        if (e.shiftKey || e.altKey || e.isComposing || stelle === undefined) return;
        const richtung = e.key === "Backspace" ? -1 : e.key === "Delete" ? 1 : null;
        const ganzAn = e.ctrlKey && (e.key === "Home" ? "start" : e.key === "End" ? "end" : null);
        if (!ganzAn && !(richtung && amRand(inhalt, richtung))) return;
        e.preventDefault();
        if (ganzAn) springeAn(editor, ganzAn);
        else geheAusInsel(editor, stelle, richtung!);
      });
      const teile = (ersetzt: boolean): boolean => {
        const wahl = getSelection()!;
        const stelle = getPos();
        const { art } = node.attrs as { art: Inselart };
        if (art !== "zitat" || stelle === undefined) return false;
        if (!inhalt.contains(wahl.focusNode) || zelleUm(wahl.focusNode)) return false;
        if (ersetzt && !wahl.isCollapsed) document.execCommand("delete");
        if (!wahl.isCollapsed) return false;
        const [davor, dahinter] = teileBei(inhalt, wahl.focusNode!, wahl.focusOffset);
        schliesseSchritt();
        const { schema, tr } = editor.state;
        const zitat = (html: string) => (html ? [node.type.create({ art, html })] : []);
        tr.replaceWith(stelle, stelle + 1, [
          ...zitat(davor),
          schema.nodes.paragraph!.create(),
          ...zitat(dahinter),
        ]);
        tr.setSelection(TextSelection.create(tr.doc, stelle + (davor ? 2 : 1)));
        editor.view.dispatch(closeHistory(tr).scrollIntoView());
        editor.view.focus();
        return true;
      };
      inhalt.addEventListener("keydown", (e) => {
        if (e.key === "Enter" && !e.shiftKey && !e.ctrlKey && !e.isComposing && teile(false))
          e.preventDefault();
      });
      teiler.set(inhalt, () => teile(true));
      inhalt.addEventListener("beforeinput", (e) => {
        // The browser would draw the line beside a table into its cell, or the cell's text out of it.
        const [weg] = getSelection()!.isCollapsed ? e.getTargetRanges() : [];
        if (weg && zelleUm(weg.startContainer) !== zelleUm(weg.endContainer)) e.preventDefault();
      });
      /** What the editor's own history knows of it. */
      let bekannt = node.attrs.html as string;
      /** What was written since then is one of the editor's steps, among those in the text around it. */
      const schliesseSchritt = () => {
        uebernimm();
        const stelle = getPos();
        const html = node.attrs.html as string;
        if (stelle === undefined || html === bekannt) return;
        const setze = (wert: string) => editor.state.tr.setNodeAttribute(stelle, "html", wert);
        zeigtSchon = true;
        editor.view.dispatch(setze(bekannt).setMeta("addToHistory", false));
        editor.view.dispatch(closeHistory(setze(html)));
        zeigtSchon = false;
        bekannt = html;
      };
      /** Whoever writes something else in place of all of it needs the empty one. */
      const beendeSchritt = () => {
        if (!istLeer()) schliesseSchritt();
      };
      const beginnt = schrittfolge();
      /** Where the last change has left the cursor. */
      let zuletzt: { ort: globalThis.Node | null; stelle: number } | undefined;
      inhalt.addEventListener("beforeinput", (e) => {
        const { focusNode, focusOffset, isCollapsed } = getSelection()!;
        const hier = isCollapsed && focusNode === zuletzt?.ort && focusOffset === zuletzt.stelle;
        if (beginnt(e) || !hier) beendeSchritt();
      });
      const gehe = (wohin: "undo" | "redo") => () => {
        schliesseSchritt();
        editor.commands[wohin]();
      };
      fuehreSchritte(inhalt, { zurueck: gehe("undo"), vor: gehe("redo") });
      let zeigtSchon = false;
      addEventListener("beforeprint", ganz);
      const istLeer = () => !inhalt.textContent?.trim() && !inhalt.querySelector("img,table");
      const uebernimm = () => {
        if (!offene.delete(uebernimm)) return;
        const stelle = getPos();
        if (stelle === undefined) return;
        const tr = editor.state.tr;
        editor.view.dispatch(
          istLeer()
            ? tr.delete(stelle, stelle + 1)
            : tr.setNodeAttribute(stelle, "html", inhalt.innerHTML).setMeta("addToHistory", false),
        );
      };
      inhalt.addEventListener("input", () => {
        const { focusNode: ort, focusOffset: stelle } = getSelection()!;
        zuletzt = { ort, stelle };
        offene.add(uebernimm);
        editor.emit("update", { editor, transaction: editor.state.tr, appendedTransactions: [] });
      });
      inhalt.addEventListener("blur", schliesseSchritt);
      inhalt.addEventListener("paste", (e) => {
        const [html, text] = ["text/html", "text/plain"].map((art) => e.clipboardData!.getData(art));
        if (!html && !text) return;
        e.preventDefault();
        beendeSchritt();
        if (html) document.execCommand("insertHTML", false, kopiertesHtml(html));
        // The browser's own way would make each line a cell where one stands around it.
        else document.execCommand("insertText", false, zeilenAlsText(text!));
        beendeSchritt();
      });
      inhalt.addEventListener("drop", (e) => e.preventDefault());
      return {
        dom,
        update: (neu) => {
          if (neu.type !== node.type || neu.attrs.art !== node.attrs.art) return false;
          // The text that was typed here is newer than the document.
          if (!zeigtSchon && neu.attrs.html !== node.attrs.html && neu.attrs.html !== inhalt.innerHTML) {
            bekannt = neu.attrs.html as string;
            fuelle(false);
            offene.delete(uebernimm);
            inhalt.normalize();
            const wo = gleicheAn(inhalt, element(node.attrs.art as Inselart, bekannt));
            if (document.activeElement === inhalt) getSelection()!.collapse(...wo);
          }
          node = neu;
          return true;
        },
        stopEvent: (e) => inhalt.contains(e.target as globalThis.Node),
        ignoreMutation: () => true,
        destroy: () => {
          fuelle(false);
          removeEventListener("beforeprint", ganz);
          offene.delete(uebernimm);
        },
      };
    },
});

/** Where a quotation begins that stands at `stelle`: the line that introduces it belongs to it, and so does the
 *  date of a forwarded invitation. */
export function zitatbeginn(doc: Editor["state"]["doc"], stelle: number): number {
  for (let ab = stelle; ;) {
    const davor = doc.resolve(ab).nodeBefore;
    const zeile = davor?.textContent ?? "";
    if (davor) ab -= davor.nodeSize;
    if (/^(Am .* schrieb .*:|--- Weitergeleitete Nachricht ---.*)$/s.test(zeile)) return ab;
    if (!zeile.startsWith("Wann: ")) return stelle;
  }
}

/** Where the first quotation or table stands, or the letter's own signature, and its HTML. A letter that was pasted
 *  above it brings another one along. */
export function findeInsel(editor: Editor, art: Inselart): { stelle: number; html: string } | null {
  let gefunden: { stelle: number; html: string } | null = null;
  editor.state.doc.forEach((node, stelle) => {
    if ((!gefunden || art === "signatur") && node.type.name === "insel" && node.attrs.art === art)
      gefunden = { stelle, html: node.attrs.html as string };
  });
  return gefunden;
}
