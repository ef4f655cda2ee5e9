// An answer within a quotation: it stands between two quotations, so that its reader sees who said what.

const SICHTBAR = "img, table, hr, video";

/** Takes away the empty shells of what ends or begins at the cut. */
function ohneLeerenRand(stueck: DocumentFragment, rand: "firstChild" | "lastChild"): void {
  for (;;) {
    let blatt = stueck[rand];
    while (blatt?.[rand]) blatt = blatt[rand];
    if (!blatt || blatt.textContent?.trim() || (blatt instanceof Element && blatt.matches(SICHTBAR))) return;
    blatt.remove();
  }
}

function html(stueck: DocumentFragment): string {
  const huelle = document.createElement("div");
  huelle.append(stueck);
  return huelle.innerHTML;
}

/** The numbers of a list's points. */
export function nummern(liste: HTMLOListElement): number[] {
  const punkte = [...liste.children].filter((e) => e instanceof HTMLLIElement);
  let nummer = liste.start - 1;
  return punkte.map((p) => (nummer = p.hasAttribute("value") ? p.value : nummer + 1));
}

/** What stands before the cursor, and what behind it; "" for nothing. */
export function teileBei(inhalt: Element, ort: Node, stelle: number): [davor: string, dahinter: string] {
  const bereich = document.createRange();
  bereich.selectNodeContents(inhalt);
  bereich.setEnd(ort, stelle);
  const davor = bereich.cloneContents();
  bereich.selectNodeContents(inhalt);
  bereich.setStart(ort, stelle);
  const dahinter = bereich.cloneContents();
  // Numbers go on where they were. The lists around the cursor are the first ones behind it.
  const listen: HTMLOListElement[] = [];
  for (let e: Node | null = ort; e && e !== inhalt; e = e.parentNode)
    if (e instanceof HTMLOListElement) listen.unshift(e);
  const kopien = [...dahinter.querySelectorAll("ol")].slice(0, listen.length);
  ohneLeerenRand(davor, "lastChild");
  ohneLeerenRand(dahinter, "firstChild");
  for (const [i, kopie] of kopien.entries())
    kopie.start = nummern(listen[i]!).at(-nummern(kopie).length) ?? 1;
  return [html(davor), html(dahinter)];
}
