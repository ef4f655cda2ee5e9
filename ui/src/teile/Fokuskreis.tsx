import type { FocusEvent, ReactNode } from "react";
import { ERREICHBAR, fokussiereErstes } from "../grund/fokus";

/**
 * Tab goes on at the other end. WebKit would give the focus away to a window that has nothing else to
 * focus, and from then on Tab would do nothing. The marks at both ends also notice it coming out of a frame.
 */
export function Fokuskreis({ children }: { children: ReactNode }) {
  const kehre = (e: FocusEvent<HTMLElement>) => {
    const raum = e.currentTarget.parentElement!;
    const alle = [...raum.querySelectorAll<HTMLElement>(ERREICHBAR)];
    // An opening dialogue gives the focus to its first element, which is the mark.
    const rueckwaerts = e.currentTarget.dataset.kehre === "anfang" && raum.contains(e.relatedTarget);
    fokussiereErstes(rueckwaerts ? alle.reverse() : alle);
  };
  return (
    <>
      <span data-kehre="anfang" tabIndex={0} onFocus={kehre} />
      {children}
      <span data-kehre="ende" tabIndex={0} onFocus={kehre} />
    </>
  );
}
