// Moving among appointments with the arrow keys, by where they lie on the screen.

const RICHTUNGEN: Record<string, readonly [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/**
 * The nearest element in the direction of the key. Being off the straight line counts more than being
 * far away, so that a column is gone through before the next one.
 */
export function naechster(key: string, von: HTMLElement, alle: Iterable<HTMLElement>): HTMLElement | null {
  const richtung = RICHTUNGEN[key];
  if (!richtung) return null;
  const [x, y] = richtung;
  const a = von.getBoundingClientRect();
  let bester: HTMLElement | null = null;
  let wenigstens = Infinity;
  for (const e of alle) {
    const b = e.getBoundingClientRect();
    const vor = x ? x * (b.left - a.left) : y * (b.top - a.top);
    const quer = Math.abs(x ? b.top - a.top : b.left - a.left);
    if (e === von || vor < 2) continue;
    const weg = vor + 3 * quer;
    if (weg < wenigstens) [bester, wenigstens] = [e, weg];
  }
  return bester;
}
