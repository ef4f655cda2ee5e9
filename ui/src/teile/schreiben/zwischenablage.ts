// Text from the clipboard, as the editor's own elements hold it.

import { Fragment, Slice, type Node, type ResolvedPos } from "@tiptap/pm/model";
import type { EditorView } from "@tiptap/pm/view";
import { mitBriefbildern } from "../../grund/briefbilder";
import { istBlock, trenneNachbarn } from "../../grund/gestalt";
import { bereinigen } from "../../grund/reinigen";
import { mitInnerenStilen } from "../../grund/stile";
import { textAusHtml } from "../../grund/text";

const SCHRIFT =
  /caret-color: [^;]*; color: ([^;]*);( font-family: (?:&\w+;|[^;&])*;)?( font-size: [^;]*;)?| [a-z-]+: var\([^)]*\);/g;

/** Light letters are readable on a dark ground only, and a letter has none. */
function istHell(farbe: string, ab = 0.6): boolean {
  if (farbe === "white") return true;
  const anteile = (/^rgba?\(([^)]*)\)/.exec(farbe)?.[1] ?? "").match(/[\d.]+/g)?.map(Number);
  if (!anteile) return false;
  const [rot, gruen, blau] = anteile.map((a) => (a / 255) ** 2.2) as [number, number, number];
  return 0.21 * rot + 0.72 * gruen + 0.07 * blau > ab;
}

function dunkleAb(body: HTMLElement): void {
  const alle = [...body.querySelectorAll<HTMLElement>(`[style]:not(${GANZES})`)];
  // The colours of a dark page are paler than any that somebody chooses for white paper.
  const vonDunkler = alle.some(
    ({ style: { backgroundColor: grund } }) => /^rgb\(/.test(grund) && !istHell(grund, 0.1),
  );
  for (const e of alle) {
    if (istHell(e.style.color, vonDunkler ? 0.45 : undefined)) e.style.color = "";
    // The paper of the page that it was copied from. Other grounds highlight something.
    if (e.style.backgroundColor && istGrau(e.style.backgroundColor)) e.style.backgroundColor = "";
  }
}

/** Such as have a name. */
const GRAU =
  /^(?:black|white(?:smoke)?|silver|gainsboro|snow|(?:dim|dark|light)?gr[ae]y|\w*text|transparent|inherit|initial)$/i;

/** Black, white and what is between them: the usual colour of a text, in one of the two themes. */
function istGrau(farbe: string): boolean {
  if (/^[a-z]+$/i.test(farbe)) return GRAU.test(farbe);
  const anteile = (farbe.match(/[\d.]+/g) ?? []).slice(0, 3).map(Number);
  return Math.max(...anteile) - Math.min(...anteile) < 32;
}

/**
 * Without what the window's engine adds by itself: to all that it reads from the clipboard it gives the font that stood
 * around it, and light letters of a dark window would arrive on white paper.
 */
const ohneZutaten = (html: string): string =>
  html
    .replace(/<span class="Apple-converted-space">\s*<\/span>/g, " ")
    .replace(SCHRIFT, (_, farbe?: string) => (farbe && !istGrau(farbe) ? `color: ${farbe};` : ""));

/** A spreadsheet offers a single cell as a table. Its words belong into the sentence that is being written. */
function ohneEinzelzelle(html: string): string {
  if (html.match(/<t[dh]\b/gi)?.length !== 1) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  const zelle = body.querySelector("td, th");
  const istAlles =
    zelle && !zelle.querySelector(BLOCK) && zelle.textContent.trim() === body.textContent.trim();
  return istAlles ? zelle.innerHTML : html;
}

/** Clean HTML that looks as it did where it was copied. */
export function kopiertesHtml(html: string): string {
  const rein = bereinigen(mitInnerenStilen(mitBriefbildern(ohneZutaten(html))));
  return html.includes("data-pm-slice") ? rein : ohneEinzelzelle(rein);
}

const PIXEL: Record<string, number> = { px: 1, pt: 4 / 3, cm: 37.8, mm: 3.78, in: 96, em: 16, rem: 16 };
/** From so many pixels on a reader sees a blank line. */
const LUECKE = 6;

function inPixeln(laenge: string): number | null {
  const [, zahl, einheit] = /^(-?[\d.]+)([a-z]*)$/.exec(laenge) ?? [];
  return zahl ? Number(zahl) * (PIXEL[einheit!] ?? 0) : null;
}

function abstand(e: HTMLElement, seite: "marginTop" | "marginBottom"): number {
  const eigener = inPixeln(e.style[seite]);
  if (eigener !== null) return eigener;
  // Word processors name one of the two and mean that the other is none.
  return !e.style.marginTop && !e.style.marginBottom && e.matches("p, pre, blockquote") ? 16 : 0;
}

const BLOCK = "p, div, pre, blockquote, ul, ol, h1, h2, h3, h4, hr, table";
const MIT_ABSTAND = "ul, ol, h1, h2, h3, h4, hr";
/** What comes as it is, whatever the editor knows. */
const GANZES = "table, table *, [data-qd-zitat], [data-qd-zitat] *";

/** Gives an element another name. */
export function benenneUm(e: HTMLElement, name: string): HTMLElement {
  const neu = document.createElement(name);
  if (e.hasAttribute("style")) neu.setAttribute("style", e.getAttribute("style")!);
  neu.append(...e.childNodes);
  e.replaceWith(neu);
  return neu;
}

/** In the sizes of the "font" element. */
const GROESSEN = ["", "10px", "13px", "16px", "18px", "24px", "32px", "48px"];

/** Formats by elements and attributes that the editor knows only as styles. */
export function alsStile(body: HTMLElement): void {
  for (const e of body.querySelectorAll<HTMLElement>(`:is(font, mark):not(${GANZES})`)) {
    const farbe = e.getAttribute("color");
    const groesse = GROESSEN[Number(e.getAttribute("size"))];
    const schrift = e.getAttribute("face");
    const neu = benenneUm(e, "span");
    if (farbe) neu.style.color = farbe;
    if (groesse && !neu.style.fontSize) neu.style.fontSize = groesse;
    if (schrift && !neu.style.fontFamily) neu.style.fontFamily = schrift;
    if (e.localName === "mark" && !neu.style.backgroundColor) neu.style.backgroundColor = "yellow";
  }
  // Its colour and form would hide from the editor that there is a line.
  for (const e of body.querySelectorAll<HTMLElement>(`[style*=line-through]:not(${GANZES})`))
    e.style.textDecoration = /underline/.test(e.style.cssText) ? "underline line-through" : "line-through";
  for (const e of body.querySelectorAll<HTMLElement>(`:is(p, div, h1, h2, h3)[align]:not(${GANZES})`))
    if (!e.style.textAlign) e.style.textAlign = e.getAttribute("align")!;
}

/** What a block says of its letters, on these: the editor keeps it there alone. */
export function formeText(
  body: HTMLElement,
  formen: readonly string[],
  gilt: (wert: string) => boolean,
): void {
  const lies = (eltern: HTMLElement, geerbt: ReadonlyMap<string, string>) => {
    const hier = new Map(geerbt);
    for (const name of formen) {
      const wert = eltern === body ? "" : eltern.style.getPropertyValue(name);
      if (wert && gilt(wert)) hier.set(name, wert);
    }
    let lauf: HTMLElement | null = null;
    for (const kind of [...eltern.childNodes]) {
      const e = kind instanceof HTMLElement ? kind : null;
      if (e?.matches(`${BLOCK}, li, ${GANZES}`) || e?.querySelector(BLOCK)) {
        lauf = null;
        if (!e.matches(GANZES)) lies(e, hier);
      } else if (hier.size && (lauf || kind.textContent?.trim())) {
        if (!lauf) {
          lauf = document.createElement("span");
          for (const [name, wert] of hier) lauf.style.setProperty(name, wert);
          kind.before(lauf);
        }
        lauf.append(kind);
      }
    }
  };
  lies(body, new Map());
}

/** The editor knows lines of their own by their names alone, and by few of these. */
export function nenneBloecke(body: HTMLElement): void {
  for (const e of body.querySelectorAll<HTMLElement>("*")) {
    if (e.matches(`${BLOCK}, li, ${GANZES}`) || !istBlock(e)) continue;
    const block = document.createElement("div");
    e.replaceWith(block);
    block.append(e);
    // A paragraph ends where another block begins.
    const davor = block.parentElement!.closest("p");
    if (davor && !davor.style.marginTop && !davor.style.marginBottom) davor.style.margin = "16px 0px";
    if (davor) benenneUm(davor, "div");
  }
}

/** So many signs lie between the stops of tabs. */
const STOPP = 8;

/**
 * Tabs arrive elsewhere as a single blank. So they become blanks that every program shows, each as wide as a usual
 * sign, up to the next stop. `davor`: how many signs stand before the text in its line.
 */
const ohneTabs = (zeile: string, davor = 0): string =>
  zeile
    .split("\t")
    .reduce((links, rechts) => links + "\u2002".repeat(STOPP - ((davor + links.length) % STOPP)) + rechts);

/** A line whose blanks all show, also where one alone would remain of several. */
const ausgeschrieben = (zeile: string, davor = 0): string =>
  ohneTabs(zeile, davor).replace(/^ | (?= )/g, "\u00a0");

function zeichenVor(text: Text, body: HTMLElement): number {
  const suche = document.createTreeWalker(body, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  suche.currentNode = text;
  let anzahl = 0;
  for (let da = suche.previousNode(); da; da = suche.previousNode())
    if (da instanceof Text) anzahl += da.length;
    else if ((da as Element).matches(`br, li, ${BLOCK}`)) break;
  return anzahl;
}

/** Lines and columns that only a style keeps apart. */
export function brichUm(body: HTMLElement): void {
  for (const e of body.querySelectorAll<HTMLElement>(`:is(pre, [style*=white-space]):not(${GANZES})`)) {
    if (e.localName !== "pre" && !/^(pre|break-spaces)/.test(e.style.whiteSpace)) continue;
    const suche = document.createTreeWalker(e, NodeFilter.SHOW_TEXT);
    const texte: Text[] = [];
    while (suche.nextNode()) texte.push(suche.currentNode as Text);
    for (const text of texte)
      text.replaceWith(
        ...text.data.split("\n").flatMap((zeile, i) => {
          const davor = i || !zeile.includes("\t") ? 0 : zeichenVor(text, body);
          const ganze = ausgeschrieben(zeile, davor);
          return i ? [document.createElement("br"), ganze] : [ganze];
        }),
      );
  }
}

/** The editor's lists have entries alone, which begin with a line. Each keeps its number. */
function nenneListen(body: HTMLElement): void {
  for (const kind of body.querySelectorAll(`:is(ul, ol):not(${GANZES}) > :not(li)`)) {
    const davor = kind.previousElementSibling;
    if (davor) davor.append(kind);
    else kind.parentElement!.before(kind);
  }
  for (const titel of body.querySelectorAll<HTMLElement>(`li > :is(h1, h2, h3):not(${GANZES})`))
    benenneUm(titel, "p");
  for (const liste of body.querySelectorAll<HTMLOListElement>(`ol:not(${GANZES})`)) {
    // Some programs name a list's signs at each of its entries.
    const arten = new Set([...liste.children].map((li) => (li as HTMLElement).style.listStyleType));
    const [art] = arten;
    if (arten.size === 1 && art) liste.style.listStyleType = art;
  }
}

/** As some office programs write what stands before a list's entries. */
const PUNKT = /^\s*(?:([·•§▪o–-])|(\d{1,3}|[a-z])[.)])\u00a0[\s\u00a0]+/;

/** Makes lists of paragraphs that only look like one. What is further to the right belongs to the entry before. */
function erkenneListen(body: HTMLElement): void {
  let ebenen: { liste: Element; rand: number }[] = [];
  for (const p of body.querySelectorAll("p")) {
    const vorn = PUNKT.exec(p.textContent ?? "");
    if (!vorn) continue;
    const art = vorn[1] ? "ul" : "ol";
    const rand = inPixeln(p.style.marginLeft) ?? 0;
    if (!ebenen[0] || p.previousElementSibling !== ebenen[0].liste) ebenen = [];
    while (ebenen.length > 1 && rand < ebenen.at(-1)!.rand - LUECKE) ebenen.pop();
    const davor = ebenen.at(-1);
    const tiefer = davor && rand > davor.rand + LUECKE;
    let liste = davor?.liste;
    if (!liste || tiefer || liste.localName !== art) {
      const neue = document.createElement(art);
      const buchstabe = /[a-z]/.test(vorn[2] ?? "");
      const start = buchstabe ? vorn[2]!.charCodeAt(0) - 96 : Number(vorn[2]);
      if (buchstabe) neue.setAttribute("type", "a");
      if (start > 1) neue.setAttribute("start", `${start}`);
      if (tiefer) liste!.lastElementChild!.append(neue);
      else {
        if (ebenen.length > 1) liste!.after(neue);
        else p.before(neue);
        ebenen.pop();
      }
      ebenen.push({ liste: neue, rand });
      liste = neue;
    }
    const punkt = document.createElement("li");
    const bis = document.createRange();
    bis.setStart(p, 0);
    const texte = document.createTreeWalker(p, NodeFilter.SHOW_TEXT);
    for (let rest = vorn[0].length; rest > 0 && texte.nextNode();) {
      const text = texte.currentNode as Text;
      bis.setEnd(text, Math.min(rest, text.length));
      rest -= text.length;
    }
    bis.deleteContents();
    punkt.append(...p.childNodes);
    liste.append(punkt);
    p.remove();
  }
}

/** A blank line that somebody has written, in one of the ways that programs have for it. */
function istLeerzeile(e: HTMLElement): boolean {
  if (e.localName === "br")
    return [e.previousElementSibling, e.nextElementSibling].every((nachbar) => nachbar?.matches(BLOCK));
  return e.matches("p, div") && (e.textContent!.includes("\u00a0") || e.querySelector("br") !== null);
}

/** Puts a blank line where paragraphs had a distance of their own. In a letter they lie as close as its lines. */
export function trenneAbsaetze(body: HTMLElement): void {
  let nachText = false;
  let luecke = 0; // since then
  let beginn: ChildNode | null = null; // the outermost element that has begun since then
  const lies = (eltern: Element) => {
    for (const kind of [...eltern.childNodes]) {
      const e = kind instanceof HTMLElement ? kind : null;
      if (!kind.textContent?.trim() && !e?.matches("img, hr") && !e?.querySelector("img")) {
        if (!e || !istLeerzeile(e)) continue;
        e.replaceWith(document.createElement("p"));
        nachText = false;
      } else if (
        e &&
        !e.matches(`${MIT_ABSTAND}, ${GANZES}`) &&
        (e.matches(BLOCK) || e.querySelector(BLOCK))
      ) {
        beginn ??= e;
        luecke = Math.max(luecke, abstand(e, "marginTop"));
        lies(e);
        luecke = Math.max(luecke, abstand(e, "marginBottom"));
      } else {
        const hatAbstand = e?.matches(MIT_ABSTAND);
        if (nachText && luecke >= LUECKE && !hatAbstand) (beginn ?? kind).before(document.createElement("p"));
        nachText = !hatAbstand;
        luecke = 0;
        beginn = null;
      }
    }
  };
  lies(body);
}

/** Copied HTML for the editor itself. `mitSchrift`: its letters look as they did there. */
export function einzufuegen(html: string, mitSchrift = false): string {
  const rein = kopiertesHtml(html);
  const { body } = new DOMParser().parseFromString(rein, "text/html");
  // Out of another text that was written here it comes as it is.
  if (!html.includes("data-pm-slice")) {
    trenneNachbarn(body.querySelectorAll(`:not(${GANZES})`));
    alsStile(body);
    nenneListen(body);
    brichUm(body);
    nenneBloecke(body);
    dunkleAb(body);
    erkenneListen(body);
    trenneAbsaetze(body);
    formeText(
      body,
      ["color", "font-weight", "text-decoration"],
      (wert) => /^[6-9]00|line-through/.test(wert) || !(/^(?:none|normal)$/.test(wert) || istGrau(wert)),
    );
    if (mitSchrift) formeText(body, ["font-family", "font-size"], () => true);
    // Neither the font of its page says anything in a letter nor where a paragraph stood on it.
    else
      for (const e of body.querySelectorAll<HTMLElement>(`[style*=font]:not(${GANZES})`))
        e.style.fontFamily = "";
    for (const e of body.querySelectorAll(`:is(p, h1, h2, h3, li)[style]:not(${GANZES})`))
      e.removeAttribute("style");
  }
  // Behind a table there must be a line to go on in, else the cursor lands before it.
  const letztes = [...body.querySelectorAll("table, blockquote")].findLast(
    (e) => !e.parentElement!.closest(GANZES),
  );
  const dahinter = document.createRange();
  dahinter.setStartAfter(letztes ?? body.lastChild ?? body);
  dahinter.setEndAfter(body.lastChild ?? body);
  if (letztes && !dahinter.toString().trim()) body.append(document.createElement("p"));
  return body.innerHTML;
}

/** The first point of a list is none when it goes on a line with words. */
export function mitListenbeginn(stueck: Slice, { state }: EditorView): Slice {
  const { $from } = state.selection;
  const liste = /List$/.test(stueck.content.firstChild?.type.name ?? "");
  const allein = !$from.parentOffset || $from.depth > 1;
  return allein || !liste ? stueck : new Slice(stueck.content, 0, stueck.openEnd);
}

/** Copied plain text: each of its lines is a paragraph here, also the blank ones. */
export function zeilenAlsAbsaetze(text: string, ort: ResolvedPos): Slice {
  const { schema } = ort.doc.type;
  const absaetze = text
    .split(/\r\n?|\n/)
    .map((zeile) => ohneTabs(zeile))
    .map((zeile) => schema.nodes.paragraph!.create(null, zeile ? schema.text(zeile, ort.marks()) : null));
  return Slice.maxOpen(Fragment.from(absaetze));
}

/** The same where the browser edits. */
export const zeilenAlsText = (text: string): string =>
  text
    .split(/\r\n?|\n/)
    .map((zeile) => ausgeschrieben(zeile))
    .join("\n");

/** What is copied, for programs that take only plain text: a paragraph here is what a line is elsewhere. */
export function alsZeilen({ content }: Slice): string {
  const zeilen: string[] = [];
  const lies = (eltern: Fragment, vorn = "") =>
    eltern.forEach((n, _stelle, nummer) => {
      const { name } = n.type;
      if (name === "insel") zeilen.push(textAusHtml(n.attrs.html as string));
      else if (n.isTextblock) zeilen.push((nummer ? "" : vorn) + n.textBetween(0, n.content.size, "", blatt));
      else if (name === "listItem") lies(n.content, vorn);
      else if (name === "bulletList") lies(n.content, "- ");
      else if (name === "orderedList")
        n.forEach((e, _, i) => lies(e.content, `${(n.attrs.start as number) + i}. `));
      else lies(n.content);
    });
  const blatt = (n: Node) => (n.type.name === "hardBreak" ? "\n" : "");
  lies(content);
  return zeilen.join("\n");
}
