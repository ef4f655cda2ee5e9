import { expect, test } from "vitest";
import { endetMitGruss } from "./anfang";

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
