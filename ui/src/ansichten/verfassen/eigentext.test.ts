// @vitest-environment jsdom
import { Editor } from "@tiptap/react";
import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { Insel } from "../../teile/schreiben/insel";
import { eigentext, ersetze, mitRand } from "./eigentext";

const LINK = '<a target="_blank" rel="noopener noreferrer nofollow" href="https://a.example">';

test.each([
  [
    `<p>Das ist <strong>Standart</strong>, siehe ${LINK}hier</a>.</p><p>Um 14:00 Uhr</p><p></p>`,
    (t: string) => t.replace("Standart", "Standard").replace("14:00", "14"),
    `<p>Das ist <strong>Standard</strong>, siehe ${LINK}hier</a>.</p><p>Um 14 Uhr</p><p></p>`,
  ],
  [
    `<p>Eins. ${LINK}Zwei</a></p><p>Drei</p><p>Vier</p>`,
    () => "Eins.\nZwei Drei\nVier, fünf",
    `<p>Eins.</p><p>${LINK}Zwei</a> Drei</p><p>Vier, fünf</p>`,
  ],
  [
    "<ul><li><p>Bohrer</p></li><li><p>Säge</p></li></ul><p>Gruß</p>",
    () => "Wir brauchen Bohrer und Säge.\nGruß",
    "<p>Wir brauchen Bohrer und Säge.</p><p>Gruß</p>",
  ],
  ["<p>a<br>b</p>", () => "a\nc", "<p>a<br>c</p>"],
])("only the words that differ are replaced: %s", (vorher, wie, nachher) => {
  const editor = new Editor({ extensions: [StarterKit], content: vorher });
  const stelle = eigentext(editor);
  ersetze(editor, stelle, mitRand(stelle.text, wie(stelle.text)));
  const danach = editor.getHTML();
  editor.destroy(); // or it reads the page after the test has taken it away
  expect(danach).toBe(nachher);
});

test.each([
  ["<p>Eins</p><table><tr><td>1</td></tr></table><p>Zwei</p><blockquote data-qd-zitat>x</blockquote>", true],
  ["<p>Eins</p><table><tr><td>1</td></tr></table><p></p><blockquote data-qd-zitat>x</blockquote>", false],
  ["<p>Eins</p><p>Am Montag schrieb Tom:</p><blockquote data-qd-zitat>x</blockquote>", false],
])("what is written behind a table is missing, and known to be: %s", (content, mehr) => {
  const editor = new Editor({ extensions: [StarterKit, Insel], content });
  const vorlage = eigentext(editor);
  editor.destroy();
  expect([vorlage.text, vorlage.mehr]).toEqual(["Eins", mehr]);
});

test("a key pressed after a passage was replaced doesn't delete it", () => {
  const editor = new Editor({ extensions: [StarterKit], content: "<p>Das ist Standart.</p><p>Gruß</p>" });
  editor.commands.selectAll();
  ersetze(editor, eigentext(editor), "Das ist Standard.\nGruß");
  const { empty, from } = editor.state.selection;
  const ende = editor.state.doc.content.size - 1;
  editor.destroy();
  expect([empty, from]).toEqual([true, ende]);
});
