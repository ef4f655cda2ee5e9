import type { FocusEvent, ReactNode } from "react";

const ERREICHBAR = [
  "a[href]",
  "button",
  "input",
  "select",
  "textarea",
  "iframe",
  "[contenteditable=true]",
  "[tabindex]",
]
  .map((wahl) => `${wahl}:not([tabindex="-1"], [data-kehre])`)
  .join();

/** Hidden and disabled elements refuse the focus. */
function fokussiere(elemente: HTMLElement[]): void {
  elemente.find((e) => (e.focus(), document.activeElement === e));
}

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
    fokussiere(rueckwaerts ? alle.reverse() : alle);
  };
  return (
    <>
      <span data-kehre="anfang" tabIndex={0} onFocus={kehre} />
      {children}
      <span data-kehre="ende" tabIndex={0} onFocus={kehre} />
    </>
  );
}
