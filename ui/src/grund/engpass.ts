/** Lets only so many of its tasks run at the same time; the others wait for their turn. */
export function engpass(zugleich: number): <T>(tu: () => Promise<T>) => Promise<T> {
  let laufende = 0;
  const wartende: (() => void)[] = [];
  return async (tu) => {
    if (laufende < zugleich) laufende++;
    else await new Promise<void>((dran) => wartende.push(dran));
    try {
      return await tu();
    } finally {
      const naechster = wartende.shift();
      if (naechster) naechster();
      else laufende--;
    }
  };
}
