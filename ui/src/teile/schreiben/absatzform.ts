// What a text brings along that the editor has no buttons for: where a paragraph stands, and how a list counts.

import { Extension } from "@tiptap/react";
import { angabenIn } from "../../grund/gestalt";

const GEHALTENE =
  /^(?:text-align|text-indent|margin-left|margin-right|list-style|list-style-type|direction)$/;

/** The part of a style that the editor keeps with its paragraphs. */
export function absatzform(e: Element): string | null {
  const angaben = angabenIn(e.getAttribute("style") ?? "").filter((a) => GEHALTENE.test(a.name));
  return angaben.map((a) => a.text).join("; ") || null;
}

export const Absatzform = Extension.create({
  name: "absatzform",
  addGlobalAttributes: () => [
    {
      types: ["paragraph", "heading", "bulletList", "orderedList", "listItem"],
      attributes: {
        style: { default: null, parseHTML: absatzform },
      },
    },
    {
      types: ["listItem"],
      attributes: { value: { default: null, parseHTML: (e) => e.getAttribute("value"), keepOnSplit: false } },
    },
  ],
});
