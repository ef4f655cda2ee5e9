import { expect, it } from "vitest";
import { mitKuerzel } from "./anfang";

it("marks a subject once", () => {
  expect(["Frage", "Aw: Frage", "WG: Frage"].map((b) => mitKuerzel("AW", b))).toEqual([
    "AW: Frage",
    "Aw: Frage",
    "AW: WG: Frage",
  ]);
});
