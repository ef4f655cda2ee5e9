import { expect, test } from "vitest";
import type { Termin } from "../../typen";
import { nieGeholt } from "./nieGeholt";
import { zeitpunkt } from "./tage";

const heute = 20_813;

test.each([
  [
    "the first fetch reaches back 31 days, the last of them only in part",
    [-33, -28],
    [],
    [0],
    [-33, -32, -31],
  ],
  ["what was fetched earlier stays known, and nothing before it", [-60, -55], [-57], [0], [-60, -59, -58]],
  ["a week without any appointment, fetched when it was not yet past", [-60, -55], [], [27], [-60, -59, -58]],
  ["the same beside an account that is new", [-58, -57], [], [27, 0], [-58, -57]],
  [
    "one written for a time far ahead tells nothing about the others",
    [364, 369],
    [368],
    [0],
    [366, 367, 368, 369],
  ],
  ["these weeks", [-30, 365], [], [0], []],
])("%s", (_, [von, bis], termine, seit, unbekannt) => {
  const tage = Array.from({ length: bis! - von! + 1 }, (_, i) => heute + von! + i);
  const alle = termine.map((t) => ({
    beginnMs: zeitpunkt(heute + t, 540),
    endeMs: zeitpunkt(heute + t, 600),
    ganztaegig: false,
  }));
  const geholt = seit.map((t) => heute - t);
  expect(nieGeholt(tage, alle as Termin[], heute, geholt).map((t) => t - heute)).toEqual(unbekannt);
});
