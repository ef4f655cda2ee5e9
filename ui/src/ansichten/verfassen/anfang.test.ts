// @vitest-environment jsdom
import { expect, test } from "vitest";
import { endetMitGruss, ohneSchluss } from "./anfang";

test.each([
  ["<p>Ja, gern.</p><p>Mit freundlichen Grüßen</p>", true],
  ["<p>Ja, gern.</p><p>Viele Grüße aus Rostock<br>Anna Berg</p><p>Einkauf</p>", true],
  ["<div>Ja.</div><div>LG, Anna</div>", true],
  ["<p>Yes.</p><p>Kind regards</p>", true],
  ["<p>Ja, gern.</p>", false],
  ["<p>Grüße bitte Herrn Kunze von mir, und sag ihm, dass die Winde am Montag kommt.</p>", false],
  ["<p>Ja, gern.</p><p>Sag ihm viele Grüße.</p>", false],
  ["<p>Viele Grüße an dein Team!</p><p>a</p><p>b</p><p>c</p><p>d</p>", false],
])("%s", (html, da) => expect(endetMitGruss(html)).toBe(da));

test.each([
  ["Mit freundlichen Grüßen<br>Anna Berg", ""],
  ["Mit freundlichen Grüßen,</p><p></p><p>Anna", ""],
  ["Viele Grüße<br>Anna Berg"],
  ["Kind regards<br>Anna Berg"],
  ["Mit freundlichen Grüßen<br>Anna Berg<br>PS: Der Plan folgt."],
  ["Am Kran steht<br>Anna Berg"],
])(
  "a closing goes only when the signature begins with it: %s",
  (schluss, rest = `<p></p><p>${schluss}</p>`) => {
    const signatur = "Mit freundlichen Grüßen\nAnna Berg\nNordlicht GmbH";
    expect(ohneSchluss(`<p>Gern.</p><p></p><p>${schluss}</p>`, signatur)).toBe(`<p>Gern.</p>${rest}`);
    expect(ohneSchluss(`<p>${schluss}</p>`, signatur)).toBe(`<p>${schluss}</p>`);
  },
);
