// @vitest-environment jsdom
import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { Insel } from "../../teile/schreiben/insel";
import { probeeditor } from "../../teile/schreiben/probeeditor";
import { setzeSignatur } from "./signatur";

const ZITAT =
  '<p>Am Freitag um 12:07 schrieb Eva:</p><blockquote data-qd-zitat=""><p>Wann?</p></blockquote><p></p>';

test("a signature comes above the quotation with its first line, and goes without a trace", () => {
  const vorher = `<p>Morgen.</p><p></p>${ZITAT}`;
  const editor = probeeditor({ extensions: [StarterKit, Insel], content: vorher });
  setzeSignatur(editor, "<p>Anna</p>");
  setzeSignatur(editor, "<p>Vertrieb</p>");
  const mit = editor.getHTML();
  setzeSignatur(editor, null);
  const ohne = editor.getHTML();
  expect(mit).toBe(`<p>Morgen.</p><p></p><div data-qd-zitat="signatur"><p>Vertrieb</p></div>${ZITAT}`);
  expect(ohne).toBe(vorher);
});

test("Ctrl+Z doesn't bring back the signature of the former account", () => {
  const editor = probeeditor({ extensions: [StarterKit, Insel], content: "<p></p>" });
  setzeSignatur(editor, "<p>Anna</p>", false);
  editor.commands.insertContentAt(1, "Morgen.");
  setzeSignatur(editor, "<p>Vertrieb</p>", false);
  editor.commands.undo();
  expect(editor.getHTML()).toBe('<p></p><div data-qd-zitat="signatur"><p>Vertrieb</p></div><p></p>');
});
