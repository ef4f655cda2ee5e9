// The little in a message that can hold the window for minutes, however short it is.

/** As many comparisons of elements with rules a browser makes in a moment. */
const VERGLEICHE = 8_000_000;
const anzahl = (text: string, was: RegExp) => text.match(was)?.length ?? 0;

/** Whether so many elements take their rules at once. Some look at all that stands beside an element. */
function sindTeuer(stile: string, elemente: number): boolean {
  const wahl = stile.replace(/\{[^{}]*\}/g, "{");
  const regeln =
    anzahl(wahl, /[{,]/g) + 100 * anzahl(wahl, /~|:has|:nth/gi) + 10 * anzahl(stile, /var\s*\(/gi);
  return regeln * elemente > VERGLEICHE;
}

/** A cell over so many rows, or over all, makes the table as high, and the browser fills each row. */
const ZEILEN = 1000;
/** Drawings that repeat what repeats something in turn grow without end. */
const WIEDERHOLER = "use, pattern, marker, mask";
const WIEDERHOLT = 10;

/** Takes it out. How long a message is the program has seen to. */
export function entlaste(dok: Document): void {
  const stile = [...dok.querySelectorAll("style")];
  const regeln = stile.map((s) => s.textContent).join("");
  if (regeln && sindTeuer(regeln, dok.querySelectorAll("*").length)) for (const s of stile) s.remove();
  for (const zelle of dok.querySelectorAll<HTMLTableCellElement>("[rowspan]"))
    if (!(zelle.rowSpan > 0 && zelle.rowSpan <= ZEILEN)) zelle.removeAttribute("rowspan");
  const wiederholer = dok.querySelectorAll(WIEDERHOLER);
  if (wiederholer.length > WIEDERHOLT) for (const e of wiederholer) e.remove();
}
