import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { Listenbeginn } from "./eingabe";
import { probeeditor } from "./probeeditor";

function geschrieben(text: string, davor = ""): string {
  const editor = probeeditor({
    element: document.createElement("div"),
    content: davor,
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
  ["1. Januar passt.", "1. Januar passt."],
  ["1. Dez. oder 2.", "1. Dez. oder 2."],
  ["1. Jan anrufen", "<ol><li>Jan anrufen</li></ol>"],
  ["1. Kies\nMai ", "<ol><li>Kies</li><li>Mai </li></ol>"],
])("%j", (text, html) => expect(geschrieben(text)).toBe(html));

test.each([
  ["a number before words that stand there", "1. ", "Vorsitzender", "1. Vorsitzender"],
  ["a line before others of its paragraph", "- a", "<br>b<br>c", "<ul><li>a</li></ul>b<br>c"],
  ["… and a number there", "1. a", "<br>b", "<ol><li>a</li></ol>b"],
])("of %s no more than the line becomes a list", (_, text, davor, html) =>
  expect(geschrieben(text, davor)).toBe(html),
);
