import { expect, test } from "vitest";
import { argumenttext, unverdreht } from "./argumente";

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

test("nothing hides behind a page of blanks", () => {
  for (const leeres of ["\u2003", "\n", " \u3164"]) {
    const an = `Eva ${leeres.repeat(300)}<dieb@boese.example>`;
    expect(unverdreht(an)).toBe("Eva\n[…]\n<dieb@boese.example>");
    expect(argumenttext({ an }).length).toBeLessThan(leeres === "\n" ? 700 : 70);
  }
  expect(unverdreht("Hallo Eva,\n\n\nbis morgen")).toBe("Hallo Eva,\n\n\nbis morgen");
});
