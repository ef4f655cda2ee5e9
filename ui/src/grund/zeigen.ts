/** As a `ref`: what has just appeared at the lower edge comes into view. Who has moved on meanwhile is left alone. */
export function zeigeGanz(e: HTMLElement | null): void {
  const oben = e?.getBoundingClientRect().top ?? -1;
  if (oben >= 0 && oben < 1.2 * innerHeight) e?.scrollIntoView({ block: "nearest" });
}
