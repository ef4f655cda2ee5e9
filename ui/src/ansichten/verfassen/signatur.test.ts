// @vitest-environment jsdom
import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { Insel } from "../../teile/schreiben/insel";
import { probeeditor } from "../../teile/schreiben/probeeditor";
import { beginneMitSignatur, setzeSignatur } from "./signatur";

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

const GANZ = "<table><tr><td>Mit freundlichen Grüßen<br>Anna Berg<br>Nordlicht GmbH</td></tr></table>";
const KURZ = "<p>Anna Berg</p><p>Nordlicht GmbH</p>";

test("a letter that says nothing but its closing keeps a line to write in", () => {
  const editor = probeeditor({
    extensions: [StarterKit, Insel],
    content: `<p></p><p>Viele Grüße</p><p></p><div data-qd-zitat="signatur">${GANZ}</div>`,
  });
  beginneMitSignatur(editor);
  expect(editor.getHTML()).toMatch(/^<p><\/p><div data-qd-zitat="signatur">/);
});

test.each(["Die Rechnung geht an:</p><p>Anna Berg", "Gern.</p><p>Viele Grüße</p><p>Anna Berg"])(
  "whatever signature a letter gets, what was typed stays: %s",
  (getippt) => {
    const vorher = `<p>${getippt}</p>${ZITAT}`;
    const editor = probeeditor({ extensions: [StarterKit, Insel], content: vorher });
    for (const signatur of [GANZ, KURZ, null]) setzeSignatur(editor, signatur);
    expect(editor.getHTML()).toBe(vorher);
    setzeSignatur(editor, GANZ);
    expect(editor.getHTML()).toContain("<p>Anna Berg</p>");
  },
);

test.each([
  ["Mit freundlichen Grüßen<br>Anna Berg", GANZ, ""],
  ["Mit freundlichen Grüßen,</p><p></p><p>Anna Berg", GANZ, ""],
  ["Viele Grüße", GANZ, ""],
  ["Mit freundlichen Grüßen<br>Anna Berg", KURZ, "<p>Mit freundlichen Grüßen</p>"],
  ["Viele Grüße<br>Anna", GANZ, ""],
  ["Gruß, Anna", GANZ, ""],
  ["Viele Grüße<br>Anna", KURZ, "<p>Viele Grüße</p>"],
  [
    "Viele Grüße<br>Anna<br>PS: Der Plan folgt.",
    GANZ,
    "<p>Viele Grüße<br>Anna<br>PS: Der Plan folgt.</p><p></p>",
  ],
  ["Viele Grüße an Eva", GANZ, "<p>Viele Grüße an Eva</p><p></p>"],
  ["Am Kran steht<br>Anna Berg", GANZ, "<p>Am Kran steht<br>Anna Berg</p><p></p>"],
])("a letter that came with %s ends once, whatever signature it gets", (schluss, signatur, rest) => {
  const anfang = "<p>Gern.</p><p></p>";
  const editor = probeeditor({
    extensions: [StarterKit, Insel],
    content: `${anfang}<p>${schluss}</p><p></p><div data-qd-zitat="signatur">${signatur}</div>${ZITAT}`,
  });
  const davor = () => editor.getHTML().split("<div data-qd-zitat")[0];
  beginneMitSignatur(editor);
  const zuerst = davor();
  setzeSignatur(editor, "<p>Vertrieb</p>");
  const andere = davor();
  setzeSignatur(editor, signatur);
  const wieder = davor();
  setzeSignatur(editor, null);
  setzeSignatur(editor, signatur);
  expect([zuerst, wieder, davor()]).toEqual([anfang + rest, anfang + rest, anfang + rest]);
  setzeSignatur(editor, null);
  expect(andere!.replaceAll("</p><p>", "<br>")).toBe(
    `${anfang}<p>${schluss}</p><p></p>`.replaceAll("</p><p>", "<br>"),
  );
  expect(editor.getHTML()).toBe(andere + ZITAT);
});
