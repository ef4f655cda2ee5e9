import { Editor } from "@tiptap/react";
import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { Listenbeginn } from "./eingabe";

function geschrieben(text: string): string {
  const editor = new Editor({
    element: document.createElement("div"),
    extensions: [StarterKit, Listenbeginn],
    enableInputRules: [Listenbeginn],
  });
  for (const zeichen of text) {
    const { from, to } = editor.state.selection;
    const getippt = (tu: (...wo: never[]) => unknown) =>
      (tu as (...wo: unknown[]) => unknown)(editor.view, from, to, zeichen, () => editor.state.tr);
    if (zeichen === "\n")
      editor.commands.first([(c) => c.commands.splitListItem("listItem"), (c) => c.commands.splitBlock()]);
    else if (!editor.view.someProp("handleTextInput", getippt))
      editor.commands.insertContent({ type: "text", text: zeichen });
  }
  return editor.getHTML().replaceAll(/<\/?p>|<p><\/p>/g, "");
}

test.each([
  ["- a\n- b\nc", "<ul><li>a</li><li>b</li><li>c</li></ul>"],
  ["1. a\n2. b", "<ol><li>a</li><li>b</li></ol>"],
  ["- a\n2. b - c", "<ul><li>a</li><li>2. b - c</li></ul>"],
  ["2 - 3 * 4", "2 - 3 * 4"],
])("%j", (text, html) => expect(geschrieben(text)).toBe(html));
