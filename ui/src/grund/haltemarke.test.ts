import { expect, test, vi } from "vitest";
import { beginntMit, begleite, hieltAn, kamDurch } from "./haltemarke";

test("a message that its window's page ended with is known from then on, and no other", () => {
  const [boese, gute] = ["<p>a".repeat(9000), "<p>b".repeat(9000)];
  const seite = vi.spyOn(performance, "timeOrigin", "get").mockReturnValue(1);
  beginntMit(gute);
  kamDurch(gute);
  beginntMit(boese);
  expect(hieltAn(boese)).toBe(false); // shown a second time, as when the theme changes

  seite.mockReturnValue(2);
  // Another window has a storage of its own, also one with the same letter at the next start.
  const anderes = { getItem: () => null };
  vi.stubGlobal("sessionStorage", anderes);
  expect(hieltAn(boese)).toBe(false); // the first window may still show it
  vi.unstubAllGlobals();
  expect([hieltAn(boese), hieltAn(gute)]).toEqual([true, false]);
  vi.stubGlobal("sessionStorage", anderes);
  expect(hieltAn(boese)).toBe(true);
  vi.unstubAllGlobals();
  seite.mockRestore();
});

test("a message has come through when its last picture is there and the window still answers", () => {
  vi.useFakeTimers();
  const seite = vi.spyOn(performance, "timeOrigin", "get").mockReturnValue(1);
  let da = false;
  const endetNach = (ms: number) => {
    const html = `<img src="https://langsam.example/${ms}">`;
    da = false;
    begleite(html, () => da);
    vi.advanceTimersByTime(60_000);
    da = true;
    vi.advanceTimersByTime(ms);
    seite.mockReturnValue(performance.timeOrigin + 1);
    return hieltAn(html);
  };
  expect([endetNach(500), endetNach(5000)]).toEqual([true, false]);
  seite.mockRestore();
  vi.useRealTimers();
});
