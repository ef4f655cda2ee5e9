// @vitest-environment jsdom
import Image from "@tiptap/extension-image";
import StarterKit from "@tiptap/starter-kit";
import { expect, test } from "vitest";
import { Insel } from "../../teile/schreiben/insel";
import { probeeditor } from "../../teile/schreiben/probeeditor";
import { behaeltAlles, eigenesEnde, eigentext, ersetze, mitFortsetzung, mitRand } from "./eigentext";

const TEXT = StarterKit.configure({ link: { autolink: false } });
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
  [
    `<p>die ${LINK}preisliste</a> ist hier, siehe auch ${LINK}unsere bedingungen</a></p>`,
    () => "Gern finden Sie die Preisliste hier, siehe auch Bedingungen",
    `<p>Gern finden Sie die ${LINK}Preisliste</a> hier, siehe auch ${LINK}Bedingungen</a></p>`,
  ],
  [
    `<ul><li><p><strong>Preise</strong>: siehe ${LINK}Preisliste</a></p></li><li><p>bis <strong>Freitg</strong></p></li></ul>`,
    () => "Die Preise finden Sie in der Preisliste.\nBitte bis Freitag",
    `<p>Die <strong>Preise</strong> finden Sie in der ${LINK}Preisliste</a>.</p><p>Bitte bis <strong>Freitag</strong></p>`,
  ],
  [
    `<p>${LINK}Unsere Preisliste</a> anbei</p>`,
    () => "Anbei unsere Preisliste",
    `<p>Anbei ${LINK}unsere Preisliste</a></p>`,
  ],
])("only the words that differ are replaced: %s", (vorher, wie, nachher) => {
  const editor = probeeditor({ extensions: [TEXT], content: vorher });
  const stelle = eigentext(editor);
  ersetze(editor, stelle, mitRand(stelle.text, wie(stelle.text)));
  const danach = editor.getHTML();
  expect(danach).toBe(nachher);
});

test("a key pressed after a passage was replaced doesn't delete it", () => {
  const editor = probeeditor({ extensions: [TEXT], content: "<p>Das ist Standart.</p><p>Gruß</p>" });
  editor.commands.selectAll();
  ersetze(editor, eigentext(editor), "Das ist Standard.\nGruß");
  const { empty, from } = editor.state.selection;
  const ende = editor.state.doc.content.size - 1;
  expect([empty, from]).toEqual([true, ende]);
});

test("what is written behind a table, a picture or a quotation is worked over, too, and they stay", () => {
  const editor = probeeditor({
    extensions: [TEXT, Insel, Image.configure({ inline: true })],
    content:
      '<p></p><p>Erst Standart.</p><p><img src="a.png"> Siehe oben</p><table><tr><td>Standart</td></tr></table>' +
      "<ul><li><p>Standart</p></li></ul><div data-qd-zitat='signatur'>Anna</div>" +
      "<p>Am 5. Mai schrieb Eva:</p><blockquote data-qd-zitat>Standart?</blockquote><p>Ja, Standart.</p><p></p>" +
      "<p>Am 5. Mai schrieb Eva:</p><p>Wann: 6. Mai</p><blockquote data-qd-zitat>Gruß</blockquote><p></p>",
  });
  const vorher = editor.getHTML();
  const stelle = eigentext(editor);
  const neu = stelle.text.replaceAll("Standart", "Standard").replace("- Standard", "- Standard\n- neu");
  const ohneBild = neu.replace("[Bild]", "");
  const abgelehnt = [
    behaeltAlles(stelle.text, ohneBild),
    ersetze(editor, stelle, ohneBild),
    editor.getHTML(),
  ];
  ersetze(editor, stelle, neu);
  const danach = editor.getHTML();
  editor.commands.undo();
  const zurueck = editor.getHTML();
  expect(stelle.text).toBe(
    "\nErst Standart.\n[Bild] Siehe oben\n[Tabelle]\n- Standart\n[Signatur]\n\n[Zitat]\nJa, Standart.\n",
  );
  expect(abgelehnt).toEqual([false, false, vorher]);
  expect(danach).toBe(
    vorher
      .replace("Erst Standart", "Erst Standard")
      .replace("<li><p>Standart</p></li>", "<li><p>Standard</p></li><li><p>neu</p></li>")
      .replace("Ja, Standart", "Ja, Standard"),
  );
  expect(zurueck).toBe(vorher);
});

test.each([
  ["Standart.\n", "Standart. Passt das?\n", "Standard. Passt das?\n"],
  ["Standart.\n", "Standart.\nGruß\n", "Standard.\nGruß\n"],
  ["Standart.\n", "Standart.\n", "Standard.\n"],
  ["Standart", "Standarte", null],
  ["Standart.\n", "Das ist Standart.\n", null],
])("what was written on stays behind a new version: %j", (alt, jetzt, neu) =>
  expect(mitFortsetzung(alt, alt.replace("Standart", "Standard"), jetzt)).toBe(neu),
);

test.each([
  ["one's own words", "<p>Hallo,</p><p></p><p>am Montag</p><p></p>", "Hallo,am Montag"],
  ["nothing yet", "<p></p><p></p>", ""],
])("a letter goes on behind %s, above signature and quotation", (_, text, davor) => {
  const fremdes =
    "<div data-qd-zitat='signatur'>Anna</div><p>Am 5. Mai schrieb Eva:</p><blockquote data-qd-zitat>Wann?</blockquote>";
  const editor = probeeditor({ extensions: [TEXT, Insel], content: text + fremdes });
  expect(editor.state.doc.textBetween(0, eigenesEnde(editor))).toBe(davor);
});
