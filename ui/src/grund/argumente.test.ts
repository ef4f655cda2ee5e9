import { expect, test } from "vitest";
import { argumenttext, fragetext } from "./argumente";

test("what a call says is shown as it is", () => {
  const text = argumenttext({
    an: ["a\u202eb@x.example"],
    beginnMs: 1798279200000,
    text: '\n"endeMs": 1798279200000',
  });
  expect(text).toContain('"a\\u202eb@x.example"');
  expect(text).toMatch(/"beginnMs": 1798279200000, {2}– \w+, 26\. Dezember 2026/);
  expect(text.match(/Dezember/g)).toHaveLength(1);
});

test("a question names no id that is told in words, and nothing in it turns round", () => {
  const text = "Die Nachricht AAMk+/= in einen anderen Ordner verschieben.";
  const argumente = { kennung: "AAMk+/= " };
  expect(fragetext(text, argumente, "Rechnung")).toBe("Die Nachricht in einen anderen Ordner verschieben.");
  expect(fragetext(text, argumente, null)).toBe(text);
  expect(fragetext("an a\u202eb@x.example", {}, null)).toBe("an a\\u202eb@x.example");
});
