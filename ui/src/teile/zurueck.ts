// Strg+Z takes back what was done last, of all that the window still offers to take back.

interface Angebot {
  tu: () => unknown;
  gilt: () => boolean;
}

const HOECHSTENS = 50;
let angebote: readonly Angebot[] = [];

/** `gilt`: whether the user would expect it here and now. */
export function bieteRueckweg(tu: Angebot["tu"], gilt: Angebot["gilt"]): void {
  angebote = [...angebote, { tu, gilt }].slice(-HOECHSTENS);
}

/** Something was done that has no way back. Who presses Strg+Z then doesn't mean what was done before it. */
export function vergissRueckwege(): void {
  angebote = [];
}

export function nimmLetztesZurueck(): unknown {
  const letztes = angebote.findLast((a) => a.gilt());
  angebote = angebote.filter((a) => a !== letztes);
  return letztes?.tu();
}
