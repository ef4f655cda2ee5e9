import { expect, test, vi } from "vitest";
import { beginntMit, hieltAn, kamDurch } from "./haltemarke";

test("a message that its window's page ended with is known from then on, and no other", () => {
  const [boese, gute] = ["<p>a".repeat(9000), "<p>b".repeat(9000)];
  const seite = vi.spyOn(performance, "timeOrigin", "get").mockReturnValue(1);
  beginntMit(gute);
  kamDurch(gute);
  beginntMit(boese);
  expect(hieltAn(boese)).toBe(false); // shown a second time, as when the theme changes

  seite.mockReturnValue(2);
  history.replaceState(null, "", "?fenster=nachricht");
  expect(hieltAn(boese)).toBe(false); // the first window may still show it
  history.replaceState(null, "", "?");
  expect([hieltAn(boese), hieltAn(gute)]).toEqual([true, false]);
  history.replaceState(null, "", "?fenster=nachricht");
  expect(hieltAn(boese)).toBe(true);
  seite.mockRestore();
});
