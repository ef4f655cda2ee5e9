/**
 * Where what stood at `stelle` has come to when parts below each other have got other heights. Within a part that has
 * changed it is as far down as before, in proportion.
 */
export function versetzt(alte: readonly number[], neue: readonly number[], stelle: number): number {
  if (stelle <= 0) return stelle;
  let vorher = 0;
  let nachher = 0;
  for (const [i, alt] of alte.entries()) {
    if (stelle < vorher + alt) return nachher + ((stelle - vorher) * neue[i]!) / alt;
    vorher += alt;
    nachher += neue[i]!;
  }
  return nachher + stelle - vorher;
}

/**
 * Parts of a long text that turn out higher or lower than expected move nothing that one looks at. While it scrolls the
 * sheet is moved instead: to set the place would end what a key, a wheel or a hand on the bar has begun.
 *
 * @param zeilen about how many lines each part has
 * @param gemessen gets the heights of those that stand there
 */
export function haltePlatz(
  rolle: HTMLElement,
  blatt: HTMLElement,
  zeilen: readonly number[],
  gemessen: Map<number, number>,
): () => void {
  const alle = [...blatt.children];
  const nummer = new Map(alle.map((e, i) => [e, i]));
  let stand = { oben: 0, amEnde: false };
  let versatz = 0;
  let ruhe: ReturnType<typeof setTimeout> | undefined;
  const merke = () => {
    const oben = rolle.scrollTop;
    stand = { oben, amEnde: oben > 0 && oben + rolle.clientHeight >= rolle.scrollHeight - 2 };
  };
  const verschiebe = (um: number) => {
    versatz = ruhe ? versatz + um : 0;
    blatt.style.top = `${-versatz}px`;
    if (!ruhe) rolle.scrollTop += um;
    merke();
  };
  const rollt = () => {
    merke();
    clearTimeout(ruhe);
    ruhe = setTimeout(() => {
      ruhe = undefined;
      if (versatz) verschiebe(versatz);
    }, 150);
  };
  // The better the guess, the less there is to move.
  let jeZeile = 0;
  const schaetze = () => {
    let gesamt = 0;
    let davon = 0;
    for (const [i, hoch] of gemessen) {
      gesamt += hoch;
      davon += zeilen[i]!;
    }
    const neu = gesamt / davon;
    if (!davon || Math.abs(neu - jeZeile) < 0.05 * neu) return;
    jeZeile = neu;
    rolle.style.setProperty("--qd-je-zeile", `${neu}px`);
  };
  let hoehen: number[] = [];
  const mass = new ResizeObserver((neue) => {
    const alte = hoehen;
    hoehen = [...alte];
    for (const { target, borderBoxSize } of neue) {
      const i = nummer.get(target)!;
      hoehen[i] = borderBoxSize[0]!.blockSize;
      if (!target.classList.contains("qd-fern")) gemessen.set(i, hoehen[i]!);
    }
    requestAnimationFrame(schaetze);
    if (!alte.length) return;
    if (stand.amEnde) {
      rolle.scrollTop = rolle.scrollHeight;
      return merke();
    }
    const rand = alle[0]!.getBoundingClientRect().top - rolle.getBoundingClientRect().top + rolle.scrollTop;
    const stelle = stand.oben - rand;
    const um = versetzt(alte, hoehen, stelle) - stelle;
    if (Math.abs(um) >= 1) verschiebe(um);
  });

  alle.forEach((e) => mass.observe(e));
  rolle.addEventListener("scroll", rollt, { passive: true });
  return () => {
    mass.disconnect();
    rolle.removeEventListener("scroll", rollt);
    clearTimeout(ruhe);
  };
}
