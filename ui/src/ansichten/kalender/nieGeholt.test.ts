import { expect, test } from "vitest";
import type { Termin } from "../../typen";
import { nieGeholt } from "./nieGeholt";
import { zeitpunkt } from "./tage";

const heute = 20_813;

test.each([
  ["the first fetch reaches back 31 days, the last of them only in part", [-33, -28], [], [-33, -32, -31]],
  ["what was fetched earlier stays known, and nothing before it", [-60, -55], [-57], [-60, -59, -58]],
  [
    "one written for a time far ahead tells nothing about the others",
    [364, 369],
    [368],
    [366, 367, 368, 369],
  ],
  ["these weeks", [-30, 365], [], []],
])("%s", (_, [von, bis], termine, unbekannt) => {
  const tage = Array.from({ length: bis! - von! + 1 }, (_, i) => heute + von! + i);
  const alle = termine.map((t) => ({
    beginnMs: zeitpunkt(heute + t, 540),
    endeMs: zeitpunkt(heute + t, 600),
    ganztaegig: false,
  }));
  expect(nieGeholt(tage, alle as Termin[], heute).map((t) => t - heute)).toEqual(unbekannt);
});
