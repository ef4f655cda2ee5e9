import { expect, it } from "vitest";
import { mitVerweisen } from "./verweise";

const ziele = (text: string) =>
  mitVerweisen(text).flatMap((t) => (typeof t === "string" ? [] : [`${t.text} → ${t.ziel}`]));

it.each([
  ["Siehe https://a.example/x?y=1.", ["https://a.example/x?y=1 → https://a.example/x?y=1"]],
  ["(www.a.example/b_(c))", ["www.a.example/b_(c) → https://www.a.example/b_(c)"]],
  [
    "<https://a.example/>, eva.groß@post.example!",
    ["https://a.example/ → https://a.example/", "eva.groß@post.example → mailto:eva.groß@post.example"],
  ],
  ["javascript:x() 3@4 a@b file:///etc", []],
])("finds the addresses in %s", (text, erwartet) => {
  expect(ziele(text)).toEqual(erwartet);
  expect(
    mitVerweisen(text)
      .map((t) => (typeof t === "string" ? t : t.text))
      .join(""),
  ).toBe(text);
});
