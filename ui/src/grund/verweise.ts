// Web and mail addresses in plain text.

export type Textteil = string | { text: string; ziel: string };

const ADRESSE =
  /\b(?:https?:\/\/|www\.)[^\s<>"„“”»«]+|\b(?:mailto:)?[\p{L}\p{N}][\p{L}\p{N}._%+-]*@(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}/giu;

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
  for (const treffer of text.matchAll(ADRESSE)) {
    const adresse = ohneSatzzeichen(treffer[0]);
    const ziel = /^(https?:|mailto:)/i.test(adresse)
      ? adresse
      : adresse.includes("@") && !/^www\./i.test(adresse)
        ? `mailto:${adresse}`
        : `https://${adresse}`;
    if (treffer.index > ende) teile.push(text.slice(ende, treffer.index));
    teile.push({ text: adresse, ziel });
    ende = treffer.index + adresse.length;
  }
  if (ende < text.length) teile.push(text.slice(ende));
  return teile;
}
