import { describe, expect, it } from "vitest";
import type { Erinnerung } from "../../typen";
import { wann } from "./wann";

const um = (tag: number, h: number, min = 0) => new Date(2026, 4, tag, h, min).getTime();

describe("how long until it begins", () => {
  const jetzt = um(5, 13, 50);
  it.each([
    [um(5, 14), "In 10 Minuten · 14:00"],
    [um(5, 13, 51), "In 1 Minute · 13:51"],
    [um(5, 13, 50), "Jetzt · 13:50"],
    [um(5, 13, 45), "Seit 5 Minuten · 13:45"],
    [um(5, 9), "Seit 09:00"],
    [um(5, 20), "Heute um 20:00"],
    [um(6, 9), "Morgen um 09:00"],
  ])("%i: %s", (beginnMs, text) => {
    expect(wann({ beginnMs, ganztaegig: false } as Erinnerung, jetzt)).toBe(text);
  });
  it("counts whole days by the calendar", () => {
    expect(wann({ beginnMs: um(6, 0), ganztaegig: true } as Erinnerung, um(5, 23, 55))).toBe(
      "Morgen, ganztägig",
    );
  });
});
