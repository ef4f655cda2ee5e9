// Builds a signature from the user's particulars: one table with inline styles, which
// every mail program shows alike.

import type { Signaturangaben } from "../../typen";

const SCHRIFT = "font-family: Calibri, Arial, sans-serif; font-size: 10pt; line-height: 1.4; color: #33353b";

function teil(name: string, stil: string, ...inhalt: (Node | string)[]): HTMLElement {
  const e = document.createElement(name);
  if (stil) e.setAttribute("style", stil);
  e.append(...inhalt);
  return e;
}

function verweis(href: string, text: string, farbe: string): HTMLElement {
  const a = teil("a", `color: ${farbe}; text-decoration: none`, text);
  a.setAttribute("href", href);
  return a;
}

function mitPunkten(...stuecke: (Node | string | false)[]): (Node | string)[] {
  return stuecke
    .filter((s) => s !== false && s !== "")
    .flatMap((s, i) => (i ? [" · ", s as Node] : [s as Node]));
}

function hoechsteLogobreite(a: Signaturangaben): number {
  return a.logoHoeheNatur ? Math.round((a.logoHoehe * a.logoBreiteNatur) / a.logoHoeheNatur) : 0;
}

export function baueSignatur(a: Signaturangaben): string {
  const farbe = a.farbe || "#33353b";
  const zeilen = [
    a.name && [teil("strong", `font-size: 12pt; color: ${farbe}`, a.name)],
    a.rolle && [a.rolle],
    a.firma && [teil("strong", "", a.firma)],
    mitPunkten(a.strasse, [a.plz, a.ort].filter(Boolean).join(" ")),
    mitPunkten(a.telefon && `Tel. ${a.telefon}`, a.mobil && `Mobil ${a.mobil}`),
    mitPunkten(
      a.email && verweis(`mailto:${a.email}`, a.email, farbe),
      a.webseite &&
        verweis(
          /^https?:/i.test(a.webseite) ? a.webseite : `https://${a.webseite}`,
          a.webseite.replace(/^https?:\/\//i, ""),
          farbe,
        ),
    ),
  ].filter((z) => z && z.length);
  const text = teil(
    "td",
    "vertical-align: top",
    ...zeilen.map((z) => teil("div", "", ...(z as (Node | string)[]))),
  );
  const reihe = teil("tr", "", text);
  if (a.logo) {
    const bild = document.createElement("img");
    bild.src = a.logo;
    bild.alt = a.firma;
    bild.setAttribute("height", String(a.logoHoehe));
    bild.setAttribute("width", String(hoechsteLogobreite(a)));
    reihe.prepend(teil("td", "vertical-align: top; padding-right: 14px", bild));
    text.style.borderLeft = `2px solid ${farbe}`;
    text.style.paddingLeft = "14px";
  }
  const koerper = teil("tbody", "", reihe);
  const pflicht = a.pflicht
    ? [
        a.sitz && `Sitz: ${a.sitz}`,
        [a.gericht, a.hrnummer].filter(Boolean).join(", "),
        a.geschaeftsfuehrer && `Geschäftsführung: ${a.geschaeftsfuehrer}`,
        a.aufsichtsrat && `Aufsichtsrat: ${a.aufsichtsrat}`,
        a.ustid && `USt-IdNr.: ${a.ustid}`,
      ].filter(Boolean)
    : [];
  if (pflicht.length) {
    const zelle = teil("td", "padding-top: 10px; font-size: 8pt; color: #6a6d76", pflicht.join(" · "));
    zelle.setAttribute("colspan", a.logo ? "2" : "1");
    koerper.append(teil("tr", "", zelle));
  }
  const tabelle = teil("table", `border-collapse: collapse; ${SCHRIFT}`, koerper);
  tabelle.setAttribute("cellpadding", "0");
  tabelle.setAttribute("cellspacing", "0");
  return tabelle.outerHTML;
}
