// @vitest-environment jsdom
import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { Insel } from "./insel";
import { probeeditor } from "./probeeditor";
import { entferneQuerwahl } from "./querwahl";

const tabelle = (zelle: string) => `<table><tbody><tr><td>${zelle}</td></tr></tbody></table>`;

test.each([
  ["a line", `<p>Zwei Seile</p>${tabelle("Haken")}<p>Gruß</p>`],
  ["a list's point", `<ul><li><p>Zwei Seile</p>${tabelle("Haken")}<p>Gruß</p></li><li><p>Ende</p></li></ul>`],
])("what is selected across a table's edge goes from %s, comes back and goes again", (_, vorher) => {
  const html = () => editor.getHTML().replace(/<div>(<table.*?<\/table>)<\/div>/g, "$1");
  const element = document.body.appendChild(document.createElement("div"));
  const editor = probeeditor({
    element,
    extensions: [StarterKit.configure({ trailingNode: false }), Insel],
    content: vorher,
    editorProps: { handleScrollToSelection: () => true },
  });
  const text = (wort: string) => {
    const suche = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    while ((suche.nextNode() as Text).data !== wort);
    return suche.currentNode;
  };
  const entferne = (von: [string, number], bis: [string, number]) => {
    getSelection()!.setBaseAndExtent(text(von[0]), von[1], text(bis[0]), bis[1]);
    entferneQuerwahl(editor.view);
    const danach = html();
    editor.commands.undo();
    expect(html()).toBe(vorher);
    editor.commands.redo();
    expect(html()).toBe(danach);
    editor.commands.undo();
    return danach;
  };
  expect(entferne(["Zwei Seile", 4], ["Haken", 2])).toBe(
    vorher.replace(" Seile", "").replace("Haken", "ken"),
  );
  expect(entferne(["Haken", 2], ["Gruß", 2])).toBe(vorher.replace("Haken", "Ha").replace("Gruß", "uß"));
});
