// Moves the rules of a document's style elements to the elements they mean. Quoted mail and
// pasted text lose their style elements, and with them, without this, much of their form.

import { STILE, harmlos } from "./reinigen";

const HOECHSTENS = 1500;

function regeln(dok: Document): CSSStyleRule[] {
  const alle: CSSStyleRule[] = [];
  for (const stil of dok.querySelectorAll("style")) {
    const blatt = new CSSStyleSheet();
    // Office programs wrap their rules in a comment.
    blatt.replaceSync((stil.textContent ?? "").replace(/<!--|-->/g, ""));
    for (const r of blatt.cssRules) if (r instanceof CSSStyleRule) alle.push(r);
  }
  return alle.slice(0, HOECHSTENS);
}

export function mitInnerenStilen(html: string): string {
  if (!/<style/i.test(html)) return html;
  const dok = new DOMParser().parseFromString(html, "text/html");
  const stile = new Map<Element, string>();
  for (const regel of regeln(dok)) {
    const wert = (name: string) => regel.style.getPropertyValue(name);
    const text = [...STILE]
      // "margin" says it for all four sides.
      .filter((name) => !/-(top|right|bottom|left)$/.test(name) || !wert(name.replace(/-\w+$/, "")))
      .map((name) => [name, wert(name)] as const)
      .filter(([, w]) => w && harmlos(w))
      .map(([name, w]) => `${name}: ${w}; `)
      .join("");
    if (!text) continue;
    for (const e of dok.body.querySelectorAll(regel.selectorText)) stile.set(e, (stile.get(e) ?? "") + text);
  }
  for (const [e, text] of stile) e.setAttribute("style", text + (e.getAttribute("style") ?? ""));
  return dok.body.innerHTML;
}
