import { expect, test } from "vitest";
import { nieGeholt } from "./nieGeholt";

const heute = 20_813;

test.each([
  ["the first fetch reaches back 31 days, the last of them only in part", [-33, -28], [0], [-33, -32, -31]],
  ["a week that was fetched when it was not yet past", [-60, -55], [27], [-60, -59, -58]],
  ["the same beside an account that is new", [-58, -57], [27, 0], [-58, -57]],
  ["a year ahead", [364, 369], [0], [366, 367, 368, 369]],
  ["these weeks", [-30, 365], [0], []],
])("%s", (_, [von, bis], seit, unbekannt) => {
  const tage = Array.from({ length: bis! - von! + 1 }, (_, i) => heute + von! + i);
  const geholt = seit.map((t) => heute - t);
  expect(nieGeholt(tage, heute, geholt).map((t) => t - heute)).toEqual(unbekannt);
});
