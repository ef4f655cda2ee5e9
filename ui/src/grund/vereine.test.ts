import { expect, test } from "vitest";
import { vereine } from "./vereine";

test.each([
  ["only one has changed", "<p>a</p>", "<p>ab</p>", "<p>a</p>", "<p>ab</p>"],
  [
    "two places",
    "<p>Milch</p><p>Brot</p>",
    "<p>Milch 2</p><p>Brot</p>",
    "<p>Milch</p><p>Brot 3</p>",
    "<p>Milch 2</p><p>Brot 3</p>",
  ],
  ["the same place", "<p>a</p>", "<p>a eins</p>", "<p>a zwei</p>", "<p>a eins zwei</p>"],
  ["the same words", "<p>a</p>", "<p>ab</p>", "<p>ab</p>", "<p>ab</p>"],
  [
    "a new line, and words in the old one",
    "<p>ab</p>",
    "<p>a</p><p>b</p>",
    "<p>abc</p>",
    "<p>a</p><p>bc</p>",
  ],
  [
    "a new entry behind one that is being written",
    "<ul><li><p>a</p></li></ul>",
    "<ul><li><p>a</p></li><li><p>b</p></li></ul>",
    "<ul><li><p>ac</p></li></ul>",
    "<ul><li><p>ac</p></li><li><p>b</p></li></ul>",
  ],
  [
    "new paragraphs behind one another",
    "<p>a</p><p>z</p>",
    "<p>a</p><p>b</p><p>z</p><p>y</p>",
    "<p>a</p><p>zx</p>",
    "<p>a</p><p>b</p><p>zx</p><p>y</p>",
  ],
  [
    "words in what the other deletes",
    "<p>a</p><p>weg</p>",
    "<p>a</p>",
    "<p>a</p><p>weg neu</p>",
    "<p>a</p> neu",
  ],
  [
    "pictures and signs",
    '<p><img src="x">&amp;</p>',
    '<p><img src="y">&amp;</p>',
    '<p><img src="x">&amp;&lt;</p>',
    '<p><img src="y">&amp;&lt;</p>',
  ],
  ["an empty beginning", "", "<p>a</p>", "<p>b</p>", "<p>a</p><p>b</p>"],
])("%s", (_, alt, eine, andere, beide) => expect(vereine(alt, eine, andere)).toBe(beide));
