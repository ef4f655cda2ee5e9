// The end of an answer that is still being written: what has begun there already looks as it will when it is
// complete, or waits until that is certain. So nothing changes its shape under the reader's eyes.

/** Marks that mean nothing yet: a fence, a heading, a point of a list. */
const NUR_MARKE = /^(?:`{1,2}|(?:`{3,}|~{3})[^`]*|#{1,6}|[-*•+]|\d{1,3}[.)]?|>+)$/;

function schliesse(zeile: string): string {
  // Half of a link is its title.
  const text = zeile.replace(/\[([^\][]*)(?:\]\(?[^\s)[]*)?$/, "$1");
  if ((text.match(/`/g)?.length ?? 0) % 2) return text.endsWith("`") ? text.slice(0, -1) : `${text}\``;
  if ((text.match(/\*\*/g)?.length ?? 0) % 2 === 0) return text.replace(/(?<![*\s])\*$|(?<=\s)\*$/, "");
  const offen = text.replace(/(?<!\*)\*+$/, "").trimEnd();
  // Either it has just begun, or the second star of its end is missing.
  return (offen.match(/\*\*/g)?.length ?? 0) % 2 ? `${offen}**` : offen;
}

/** The line below the head of a table. */
const istTrennzeile = (zeile: string): boolean =>
  zeile
    .trim()
    .replace(/^\||\|$/g, "")
    .split("|")
    .every((spalte) => /^:?-+:?$/.test(spalte.trim()));

export function unfertig(zeilen: readonly string[]): string[] {
  const fertig = [...zeilen];
  const letzte = fertig.pop() ?? "";
  if (!NUR_MARKE.test(letzte.trim())) fertig.push(schliesse(letzte));
  // A row with bars is the head of a table only when the line below says so.
  const ersteZeile = fertig.findLastIndex((z) => !z.trimStart().startsWith("|")) + 1;
  if (ersteZeile < fertig.length && !istTrennzeile(fertig[ersteZeile + 1] ?? "")) fertig.length = ersteZeile;
  return fertig;
}

/** The entries of a JSON list that are already complete, as a list; null when there is none. */
export function ganzeEintraege(json: string): string | null {
  let tiefe = 0;
  let imText = false;
  let ende = 0;
  for (let i = 0; i < json.length; i++) {
    const z = json[i]!;
    if (imText) {
      if (z === "\\") i++;
      else if (z === '"') imText = false;
    } else if (z === '"') imText = true;
    else if (z === "[" || z === "{") tiefe++;
    else if ((z === "]" || z === "}") && --tiefe === 1) ende = i + 1;
  }
  return ende ? `${json.slice(0, ende)}]` : null;
}
