// Foreign HTML as elements that can be worked with.

import { entlaste } from "./aufwand";
import { bombensucher, ohneUmschrift } from "./bildbomben";

// An element named "childNodes" hides the member of that name of its form, and a picture named "body" the
// document's. Until such names are gone, only the prototypes' own members say what is there.
const finde = Document.prototype.querySelectorAll;
const { getAttribute, getAttributeNames, removeAttribute, setAttribute } = Element.prototype;
const { insertBefore, removeChild } = Node.prototype;
const leser = <T>(name: "firstChild" | "parentNode") =>
  Object.getOwnPropertyDescriptor(Node.prototype, name)!.get as (this: Node) => T;
const ersterVon = leser<Node | null>("firstChild");
const elternVon = leser<Node>("parentNode");

/** Pictures that would take the window with them become such as the mail refers to and doesn't have. */
function entschaerfe(dok: Document): void {
  const istBombe = bombensucher();
  for (const e of finde.call(dok, "[src], [srcset], [background], [style], [*|href]"))
    for (const name of getAttributeNames.call(e)) {
      const wert = getAttribute.call(e, name)!;
      if (!istBombe(name === "style" ? ohneUmschrift(wert) : wert)) continue;
      if (name === "src") setAttribute.call(e, name, "cid:");
      else removeAttribute.call(e, name);
    }
  for (const e of finde.call(dok, "style"))
    if (istBombe(ohneUmschrift(e.textContent ?? ""))) e.textContent = "";
}

/** Style sheets stay unread until it is known that reading them doesn't take hours. */
export const mitStilen = (html: string): string => html.replaceAll('<style type="qd-ruht"', "<style");

/** Such fields show a picture or nothing where others show their text. */
const OHNE_WORTE = /^(hidden|password|file|image|color|range)$/i;
const ZUM_ANKREUZEN = /^(checkbox|radio)$/i;

/** What a field says: what was typed, ticked or chosen there. */
function feldtext(feld: Element): string {
  if (feld.matches("input")) {
    const art = feld.getAttribute("type") ?? "";
    if (ZUM_ANKREUZEN.test(art)) return feld.hasAttribute("checked") ? "☑" : "☐";
    return OHNE_WORTE.test(art) ? "" : (feld.getAttribute("value") ?? "");
  }
  const gewaehlte = feld.querySelectorAll("option[selected]");
  const worte = gewaehlte.length ? gewaehlte : feld.querySelectorAll("option");
  return [...(worte.length ? worte : [feld])].map((e) => e.textContent.trim()).join("\n");
}

/** Nobody fills in a form here. What stands in its fields is text as any other, and for some mails all there is. */
function leseFelder(dok: Document): void {
  for (const e of dok.querySelectorAll("datalist")) e.remove();
  for (const feld of dok.querySelectorAll("input, textarea, select, button")) {
    const text = dok.createElement("span");
    for (const name of ["class", "style", "hidden"])
      if (feld.hasAttribute(name)) text.setAttribute(name, feld.getAttribute(name)!);
    if (feld.matches("button")) text.append(...feld.childNodes);
    else {
      text.textContent = feldtext(feld);
      text.setAttribute("style", `white-space: pre-wrap;${text.getAttribute("style") ?? ""}`);
    }
    if (text.hasChildNodes())
      feld.replaceWith(text, " "); // they stand apart
    else feld.remove();
  }
}

/**
 * Reads HTML from outside. Forms become text, no name hides a member of an element any more, and no picture is too
 * large to be painted.
 */
export function liesFremdes(html: string): Document {
  const ruhend = html.replace(/<style(?=[\s/>])/gi, "<style type=qd-ruht ");
  const dok = new DOMParser().parseFromString(ruhend, "text/html");
  for (const form of finde.call(dok, "form")) {
    const eltern = elternVon.call(form);
    for (let kind = ersterVon.call(form); kind; kind = ersterVon.call(form))
      insertBefore.call(eltern, kind, form);
    removeChild.call(eltern, form);
  }
  // Anchors and image maps are jumped to by their names, and hide nothing.
  for (const e of finde.call(dok, "[name]:not(a, map)")) removeAttribute.call(e, "name");
  // These are known by their id as well.
  for (const e of finde.call(dok, "object[id]")) removeAttribute.call(e, "id");
  leseFelder(dok);
  entschaerfe(dok);
  entlaste(dok);
  return dok;
}
