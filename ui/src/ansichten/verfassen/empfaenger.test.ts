import { describe, expect, it } from "vitest";
import { dazu, schlageVor, zerlege } from "./empfaenger";

describe("recipients", () => {
  it.each([
    ["a@x.de, b@x.de;c@x.de\nd@x.de", ["a@x.de", "b@x.de", "c@x.de", "d@x.de"]],
    [
      'Weidner, Jonas <j@x.de>; "Kröger, Sabine" <s@x.de>',
      ["Weidner Jonas <j@x.de>", "Kröger Sabine <s@x.de>"],
    ],
    ["Weidner, j@x.de", ["Weidner", "j@x.de"]],
    [" ; ,", []],
  ])("splits %j", (text, teile) => {
    expect(zerlege(text)).toEqual(teile);
  });

  it("names nobody twice", () => {
    expect(dazu(["Jonas <J@x.de>"], ["j@x.de", "k@x.de"])).toEqual(["Jonas <J@x.de>", "k@x.de"]);
  });

  it("prefers beginnings of names, then what is used most", () => {
    const leute = ["Marianne <m@x.de>", "Anna Berger <ab@x.de>", "Bernd <anna@y.de>"].map((e) => {
      const [name, email] = e.slice(0, -1).split(" <");
      return { name: name!, email: email! };
    });
    expect(schlageVor(leute, "ann", []).map((a) => a.email)).toEqual(["ab@x.de", "anna@y.de", "m@x.de"]);
    expect(schlageVor(leute, "ann", ["AB@x.de"])).toHaveLength(2);
  });
});
