import { TextSelection } from "@tiptap/pm/state";
import StarterKit from "@tiptap/starter-kit";
import { expect, it } from "vitest";
import { probeeditor } from "./probeeditor";
import { Zeilen } from "./zeilen";

// "[" and "]" stand for the ends of what is selected.
it.each([
  ["lines", "a<br>[b<br>c]<br>d<br>e", "<p>a</p><ul><li><p>b</p></li><li><p>c</p></li></ul><p>d<br>e</p>"],
  ["the line with the cursor", "a<br>b[]<br>c<br>d", "<p>a</p><ul><li><p>b</p></li></ul><p>c<br>d</p>"],
  ["the first line", "[]a<br>b", "<ul><li><p>a</p></li></ul><p>b</p>"],
  ["the last one", "a<br>b<br><b>c</b>[]", "<p>a<br>b</p><ul><li><p><strong>c</strong></p></li></ul>"],
  [
    "those of several paragraphs",
    "a<br>b[</p><p>c<br>d</p><p>e]<br>f",
    "<p>a</p><ul><li><p>b</p></li><li><p>c</p></li><li><p>d</p></li><li><p>e</p></li></ul><p>f</p>",
  ],
])("the list button makes points of %s", (_, html, steht) => {
  const editor = probeeditor({ extensions: [StarterKit, Zeilen], content: `<p>${html}</p>` });
  const ende = (zeichen: string): number => {
    let stelle = 0;
    editor.state.doc.descendants((n, da) => {
      if (n.text?.includes(zeichen)) stelle = da + n.text.indexOf(zeichen);
    });
    editor.view.dispatch(editor.state.tr.delete(stelle, stelle + 1));
    return stelle;
  };
  const [von, bis] = [ende("["), ende("]")];
  editor.view.dispatch(editor.state.tr.setSelection(TextSelection.create(editor.state.doc, von, bis)));
  editor.commands.toggleBulletList();
  expect(editor.getHTML().replace(/<p><\/p>$/, "")).toBe(steht);
  const { from, to } = editor.state.selection;
  expect(editor.state.doc.textBetween(from, to, "")).toBe(
    /\[([^\]]*)/.exec(html)![1]!.replace(/<[^>]*>/g, ""),
  );
});
