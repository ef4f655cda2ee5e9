import type { PointerEvent } from "react";

/** A name that is cut off or folded away is told in full; one that stands there need not be said twice. */
export function nenneGanz({ currentTarget: e }: PointerEvent<HTMLElement>): void {
  const name = e.querySelector("span") ?? e;
  e.title = name.scrollWidth > name.clientWidth || !name.clientWidth ? (name.textContent ?? "") : "";
}
