import { expect, it } from "vitest";
import { versetzt } from "./platz";

it.each([
  ["nothing has changed", [100, 100], 150, 150],
  ["what is above has grown", [300, 100], 150, 350],
  ["what is below has grown", [100, 900], 50, 50],
  ["within what has grown", [100, 300], 150, 250],
  ["above all of it", [300, 100], -20, -20],
  ["below all of it", [50, 50], 230, 130],
])("keeps what one looks at when %s", (_, neue, stelle, soll) => {
  expect(versetzt([100, 100], neue, stelle)).toBe(soll);
});
