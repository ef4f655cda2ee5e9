// Web and mail addresses in plain text.

export type Textteil = string | { text: string; ziel: string };

const ADRESSE =
  /\b(?:https?:\/\/|www\.)[^\s<>"„“”»«]+|\b(?:mailto:)?[\p{L}\p{N}][\p{L}\p{N}._%+-]*@(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}/giu;

const ANZEICHEN = /@|:\/\/|www\./i;
/** To look for addresses takes the square of a word's length: one of a million letters would hold the window for hours. */
const LAENGSTES_WORT = 4000;

function* adressen(text: string): Generator<{ index: number; fund: string }> {
  for (const { 0: wort, index } of text.matchAll(/\S+/g)) {
    if (wort.length > LAENGSTES_WORT || !ANZEICHEN.test(wort)) continue;
    for (const treffer of wort.matchAll(ADRESSE)) yield { index: index + treffer.index, fund: treffer[0] };
  }
}

/** Without what belongs to the sentence around it: "(siehe www.beispiel.de/a_(b))." */
function ohneSatzzeichen(adresse: string): string {
  let a = adresse;
  for (;;) {
    const kuerzer = a.replace(/[.,;:!?'’*_]+$/, "");
    const schliesst = /[)\]]$/.exec(kuerzer)?.[0];
    const auf = schliesst === ")" ? "(" : "[";
    const offen = schliesst && kuerzer.split(auf).length < kuerzer.split(schliesst).length;
    const neu = offen ? kuerzer.slice(0, -1) : kuerzer;
    if (neu === a) return a;
    a = neu;
  }
}

export function mitVerweisen(text: string): Textteil[] {
  const teile: Textteil[] = [];
  let ende = 0;
  for (const { index, fund } of adressen(text)) {
    const adresse = ohneSatzzeichen(fund);
    const ziel = /^(https?:|mailto:)/i.test(adresse)
      ? adresse
      : adresse.includes("@") && !/^www\./i.test(adresse)
        ? `mailto:${adresse}`
        : `https://${adresse}`;
    if (index > ende) teile.push(text.slice(ende, index));
    teile.push({ text: adresse, ziel });
    ende = index + adresse.length;
  }
  if (ende < text.length) teile.push(text.slice(ende));
  return teile;
}
