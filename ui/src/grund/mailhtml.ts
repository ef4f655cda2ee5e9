// Turns the HTML of a received message into the document of its frame. The frame
// runs no scripts; this takes out what could still load, send or navigate.

const WEG =
  "script,noscript,template,iframe,frame,frameset,object,embed,applet,meta,base,link,video,audio,source,input,button,select,textarea";
const ATTRIBUTE_WEG = new Set(["srcdoc", "ping", "formaction"]);
const LINK = /^(https?|mailto|tel):/i;

// Without its own policy a mail could reach the media server on this machine,
// which the policy of the program's pages admits.
const KOPF = `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data: https:; style-src 'unsafe-inline'; font-src data:"><meta name="referrer" content="no-referrer"><base target="_blank"><style>
:root{color-scheme:light;background:#fff}
html,body{height:auto!important;min-height:0!important}
body{margin:0;padding:2px 0 8px;color:#1c1d21;font:14px/1.5 "Helvetica Neue",Arial,sans-serif;overflow-wrap:break-word}
img{max-width:100%}
pre{white-space:pre-wrap}
.qd-bildplatz{display:inline-block;padding:6px 10px;border:1px solid #dcdee5;border-radius:4px;background:#f6f6f8;color:#5f626c;font-size:12px}
</style>`;

function bildplatz(dok: Document, bild: Element): Element {
  const platz = dok.createElement("span");
  platz.className = "qd-bildplatz";
  platz.textContent = bild.getAttribute("alt")?.trim() || "Bild";
  return platz;
}

export function maildokument(html: string): string {
  const dok = new DOMParser().parseFromString(html, "text/html");
  for (const form of dok.querySelectorAll("form")) form.replaceWith(...form.childNodes);
  for (const e of dok.querySelectorAll(WEG)) e.remove();
  for (const e of dok.querySelectorAll("*")) {
    for (const name of e.getAttributeNames()) {
      const klein = name.toLowerCase();
      if (klein.startsWith("on") || ATTRIBUTE_WEG.has(klein)) e.removeAttribute(name);
    }
  }
  for (const e of dok.querySelectorAll("a, area")) {
    // Links in SVG images carry their target in a second attribute.
    e.removeAttribute("xlink:href");
    const ziel = e.getAttribute("href")?.trim();
    if (ziel === undefined) continue;
    if (ziel.startsWith("#")) e.setAttribute("target", "_self");
    else if (LINK.test(ziel)) e.setAttribute("target", "_blank");
    else e.removeAttribute("href");
  }
  for (const bild of dok.querySelectorAll("img")) {
    if (/^\s*cid:/i.test(bild.getAttribute("src") ?? "")) bild.replaceWith(bildplatz(dok, bild));
  }
  const stile = [...dok.head.querySelectorAll("style")].map((s) => s.outerHTML).join("");
  return `<!doctype html><html lang="de"><head>${KOPF}${stile}</head>${dok.body.outerHTML}</html>`;
}
