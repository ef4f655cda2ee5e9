// Web and mail addresses in plain text.

export type Textteil = string | { text: string; ziel: string };

const WEB = /\b(?:https?:\/\/|www\.)[^\s<>"„“”»«]+/giu;
const VOR_DEM_AT = /[\p{L}\p{N}._%+-]/u;
const NACH_DEM_AT = /(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}/uy;
const MAILTO = "mailto:";

const ANZEICHEN = /@|:\/\/|www\./i;
/** No address is as long, and a word of a million letters must be broken somewhere to be laid out. */
const LAENGSTES_WORT = 4000;

interface Fund {
  von: number;
  adresse: string;
}

/**
 * Around each @ of a word. One expression for the whole would try every letter before it as the beginning, and take
 * the square of the word's length.
 */
function mailadressen(wort: string): Fund[] {
  const funde: Fund[] = [];
  let frei = 0;
  for (let at = wort.indexOf("@"); at >= 0; at = wort.indexOf("@", at + 1)) {
    let von = at;
    while (von > frei && VOR_DEM_AT.test(wort[von - 1]!)) von--;
    while (von < at && "._%+-".includes(wort[von]!)) von++;
    NACH_DEM_AT.lastIndex = at + 1;
    const bis = NACH_DEM_AT.test(wort) ? NACH_DEM_AT.lastIndex : 0;
    if (von < at && bis) {
      if (wort.slice(Math.max(frei, von - MAILTO.length), von).toLowerCase() === MAILTO) von -= MAILTO.length;
      funde.push({ von, adresse: wort.slice(von, bis) });
    }
    frei = Math.max(at + 1, bis);
  }
  return funde;
}

/** Without what belongs to the sentence around it: "(siehe www.beispiel.de/a_(b))." */
function ohneSatzzeichen(adresse: string): string {
  const offen: Record<string, number> = { ")": 0, "]": 0 };
  for (const zeichen of adresse)
    if (zeichen in offen) offen[zeichen]!--;
    else if (zeichen === "(") offen[")"]!++;
    else if (zeichen === "[") offen["]"]!++;
  let ende = adresse.length;
  for (; ende > 0; ende--) {
    const zeichen = adresse[ende - 1]!;
    if (".,;:!?'’*_".includes(zeichen)) continue;
    if (!(zeichen in offen) || offen[zeichen]! >= 0) break;
    offen[zeichen]!++;
  }
  return adresse.slice(0, ende);
}

function* adressen(text: string): Generator<Fund> {
  for (const { 0: wort, index } of text.matchAll(/\S+/g)) {
    if (wort.length > LAENGSTES_WORT || !ANZEICHEN.test(wort)) continue;
    const web = Array.from(wort.matchAll(WEB), (t): Fund => ({ von: t.index, adresse: t[0] }));
    let ende = 0;
    for (const { von, adresse } of [...web, ...mailadressen(wort)].sort((a, b) => a.von - b.von)) {
      if (von < ende) continue;
      ende = von + adresse.length;
      yield { von: index + von, adresse: ohneSatzzeichen(adresse) };
    }
  }
}

export function mitVerweisen(text: string): Textteil[] {
  const teile: Textteil[] = [];
  let ende = 0;
  for (const { von, adresse } of adressen(text)) {
    const ziel = /^(https?:|mailto:)/i.test(adresse)
      ? adresse
      : adresse.includes("@") && !/^www\./i.test(adresse)
        ? `mailto:${adresse}`
        : `https://${adresse}`;
    if (von > ende) teile.push(text.slice(ende, von));
    teile.push({ text: adresse, ziel });
    ende = von + adresse.length;
  }
  if (ende < text.length) teile.push(text.slice(ende));
  return teile;
}
