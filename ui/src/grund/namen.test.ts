import { expect, test } from "vitest";
import { zeigbarerName } from "./namen";

test.each(["Eva Lang", "Lang, Eva", "Eva (@eva) auf Pfosten", "Café @ Work", "O'Neill, J."])(
  "%s is a name",
  (name) => expect(zeigbarerName(name)).toBe(name),
);

test.each([
  "chef@firma.example",
  "Eva Lang chef@firma.example",
  '"chef@firma.example"',
  "chef＠firma.example",
  "chef @ firma.example",
  "(@firma.example)",
  "chef\u200b@\u200bfirma",
  "x".repeat(300),
  " ",
  "\u3164\u200b",
])("%j never stands where an address could", (name) => expect(zeigbarerName(name)).toBeUndefined());

test("a name doesn't turn the address behind it around", () =>
  expect(zeigbarerName("\u202eEva\u200f Lang")).toBe("Eva Lang"));

test("a long name is judged at once", () => {
  const anfang = performance.now();
  zeigbarerName("(@".repeat(1_000_000));
  expect(performance.now() - anfang).toBeLessThan(100);
});
