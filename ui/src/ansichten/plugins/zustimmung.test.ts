import { afterEach, expect, test, vi } from "vitest";
import type { Plugin } from "../../typenDienste";
import { bitteZustimmen } from "./Zustimmung";

afterEach(() => vi.useRealTimers());

test("a question that nobody answers is a no as soon as the page has given up", async () => {
  vi.useFakeTimers();
  const antwort = bitteZustimmen({
    plugin: {} as Plugin,
    werkzeug: "mail.senden",
    text: "?",
    argumente: {},
  });
  const gehoert = vi.fn();
  void antwort.then(gehoert);
  await vi.advanceTimersByTimeAsync(329_000);
  expect(gehoert).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1000);
  expect(gehoert).toHaveBeenCalledWith(false);
});
