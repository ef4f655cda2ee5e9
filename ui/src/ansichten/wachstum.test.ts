// Foreign text may be as long as it likes: what reads it takes longer in proportion, not by the square. The bounds are
// those of a very slow machine; what is guarded against takes hours.

import { expect, test } from "vitest";
import { unfertig } from "./assistent/unfertig";
import { nebeneinander } from "./kalender/anordnung";
import { mitTrennstellen } from "./kalender/silben";
import { bombensucher } from "../grund/bildbomben";
import { umbruchteile } from "../grund/endlos";
import { maildokument } from "../grund/mailhtml";
import { mitVerweisen } from "../grund/verweise";

const lang = (stueck: string, zeichen = 1_000_000) => stueck.repeat(zeichen / stueck.length);
const worte = (stueck: string) => `${lang(stueck, 3990)} `.repeat(250);

test.each<[string, () => unknown]>([
  ["web addresses before many brackets", () => mitVerweisen(worte("www.x" + ")".repeat(3985)))],
  ["mail addresses without an end", () => mitVerweisen(worte("a@a.") + worte("a.") + worte("a@"))],
  ["a word without an end", () => mitTrennstellen(lang("a", 100_000))],
  ["one such word before many short ones", () => umbruchteile(lang("a", 10_000) + lang(" a", 4_000_000))],
  ["words that nearly have no end", () => umbruchteile(lang(lang("a", 1_999) + " "))],
  ["pictures' addresses in each other", () => bombensucher()(lang("data:"))],
  ...["display:", "grid", "a{", "&{display:flex;", "/*", "\\", "a,"].map((stil): [string, () => unknown] => [
    `styles of ${stil}`,
    () => maildokument(`<style>${lang(stil)}</style><p style="${lang(stil)}">`),
  ]),
  ["shadows without a size", () => maildokument(lang("box-shadow:"))],
  ["an answer of stars", () => unfertig([`${lang("*")}x`])],
  ["an answer of links", () => unfertig([`${lang("[](")} `])],
  ["a table's line of blanks", () => unfertig(["| a |", `${lang(" ")}x`])],
  [
    "appointments at the same time",
    () => nebeneinander(Array.from({ length: 4000 }, () => ({ wert: 0, von: 0, bis: 60 }))),
  ],
])("%s", (_, lies) => {
  const anfang = performance.now();
  lies();
  expect(performance.now() - anfang).toBeLessThan(60_000);
});
