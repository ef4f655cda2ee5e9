import type { DragEvent } from "react";

/**
 * True when what is dragged has left the element itself and not only one of its parts. Where it went would say
 * so as well, but WebKit keeps that to itself.
 */
export function verlaesst(e: DragEvent): boolean {
  const r = e.currentTarget.getBoundingClientRect();
  return e.clientX <= r.left || e.clientX >= r.right || e.clientY <= r.top || e.clientY >= r.bottom;
}
