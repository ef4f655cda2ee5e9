import { Node } from "@tiptap/react";

const BLOCK = "p, div, li, td, th, blockquote, h1, h2, h3, h4, h5, h6, body";

function endetBlock(e: HTMLElement): boolean {
  const { nextSibling, parentElement } = e;
  return (
    !nextSibling && parentElement !== null && (parentElement.matches(BLOCK) || endetBlock(parentElement))
  );
}

/**
 * Browsers don't show a line break that ends a paragraph, but the editor would. Mail has one in each empty line: a draft
 * that is taken up again, or pasted text, would stand further apart than it was written.
 */
export const Zeilenende = Node.create({
  name: "zeilenende",
  parseHTML: () => [
    { tag: "br", ignore: true, priority: 60, getAttrs: (e) => (endetBlock(e) ? null : false) },
  ],
});
