import { expect, test } from "vitest";
import { argumenttext } from "./argumente";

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
