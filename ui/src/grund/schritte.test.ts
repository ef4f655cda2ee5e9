import { expect, test } from "vitest";
import { Staende } from "./schritte";

test("every text comes back as it was, and long ones leave only what was different", () => {
  const lang = "x".repeat(1_000_000);
  const texte = ["", "a", "aa", "aba", lang, `${lang}b`, `a${lang}b`, "", "ende"];
  const staende = new Staende();
  for (const wert of texte) staende.lege({ wert, von: wert.length, bis: 0 });
  for (const wert of texte.toReversed()) expect(staende.nimm()).toEqual({ wert, von: wert.length, bis: 0 });
  expect(staende.leer).toBe(true);
});

test("what doesn't fit any more is forgotten from its beginning", () => {
  const staende = new Staende();
  for (let i = 0; i < 9; i++) staende.lege({ wert: String(i).repeat(1_000_000), von: 0, bis: 0 });
  const da = [];
  for (let s = staende.nimm(); s; s = staende.nimm()) da.push(s.wert[0]);
  expect(da).toEqual(["8", "7", "6", "5", "4"]);
});
