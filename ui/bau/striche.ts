type Muster = readonly number[];

/**
 * How many dashes a drawing step makes. A line of any length takes a few bytes, dashes of any fineness too, and the page
 * draws them all at once. The function goes into the worker as it stands, so it needs nothing from outside; the
 * numbers are the library's.
 */
export function striche(seite: { muster?: Muster[] }, schritt: number, angaben: unknown): number {
  const muster = (seite.muster ??= [[]]);
  switch (schritt) {
    case 6: // setDash
      muster[0] = (angaben as [Muster])[0];
      return 0;
    case 9: // setGState
      for (const [name, wert] of (angaben as [[string, [Muster]][]])[0])
        if (name === "D") muster[0] = wert[0];
      return 0;
    case 10: // save, and what begins with it
    case 74:
    case 76:
      muster.unshift(muster[0]!);
      return 0;
    case 80: // beginAnnotation
      muster.unshift([]);
      return 0;
    case 11: // restore, and what ends with it
    case 75:
    case 77:
    case 81:
      if (muster.length > 1) muster.shift();
      return 0;
    case 91: // constructPath
      break;
    default:
      return 0;
  }
  const [malt, [pfad]] = angaben as [number, [Float32Array | null]];
  const ziehtLinien = malt === 20 || malt === 21 || (malt >= 24 && malt <= 27);
  if (!ziehtLinien || !pfad || !Array.isArray(muster[0])) return 0;
  const periode = muster[0].reduce((summe, laenge) => summe + laenge, 0);
  if (!(periode > 0)) return 0;

  let laenge = 0;
  let beginn = [0, 0];
  let hier = [0, 0];
  const nach = (x: number, y: number) => {
    laenge += Math.hypot(x - hier[0]!, y - hier[1]!);
    hier = [x, y];
  };
  for (let i = 0; i < pfad.length;) {
    const art = pfad[i++]!;
    if (art === 0) beginn = hier = [pfad[i++]!, pfad[i++]!];
    else if (art === 4) nach(beginn[0]!, beginn[1]!);
    // A curve is shorter than the way along its points.
    else for (let punkte = [0, 1, 3, 2][art]!; punkte > 0; punkte--) nach(pfad[i++]!, pfad[i++]!);
  }
  return (laenge / periode) * muster[0].length;
}
