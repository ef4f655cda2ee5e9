import { expect, test, vi } from "vitest";
import { bereich, blick, gehe, geheZu } from "./blick";
import { montag } from "./tage";

vi.mock("./termine", () => ({ ladeTage: () => Promise.resolve() }));

test("a day that is jumped to is shown, also on a weekend of the working week", async () => {
  const woche = montag(20_813);
  for (let i = 0; i < 7; i++) {
    await gehe({ art: "arbeitswoche", tag: woche - 30 });
    await geheZu(woche + i);
    const [von, bis] = bereich(blick.lies());
    expect(von <= woche + i && woche + i <= bis).toBe(true);
    expect(blick.lies().art).toBe(i < 5 ? "arbeitswoche" : "woche");
  }
});
