import { expect, test } from "vitest";
import { engpass } from "./engpass";

test("so many run at once, all get their turn in order, and a failure holds up nobody", async () => {
  const durch = engpass(2);
  let laufende = 0;
  const begonnen: number[] = [];
  const alle = [0, 1, 2, 3, 4].map((n) =>
    durch(async () => {
      begonnen.push(n);
      expect(++laufende).toBeLessThanOrEqual(2);
      await new Promise((weiter) => setTimeout(weiter));
      laufende--;
      if (n === 1) throw new Error("x");
      return n;
    }),
  );
  const ausgang = (await Promise.allSettled(alle)).map((a) => a.status);
  expect(ausgang).toEqual(["fulfilled", "rejected", "fulfilled", "fulfilled", "fulfilled"]);
  expect(begonnen).toEqual([0, 1, 2, 3, 4]);
});
