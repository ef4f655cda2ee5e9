import { afterEach, expect, test, vi } from "vitest";
import type { Plugin } from "../../typenDienste";
import { bitteZustimmen, entscheide, offene } from "./Zustimmung";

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

test("who says no to a plugin is left alone by that one, and others still may ask", async () => {
  vi.useFakeTimers();
  const frage = (kennung: string) =>
    bitteZustimmen({ plugin: { kennung } as Plugin, werkzeug: "mail.senden", text: "?", argumente: {} });
  const erste = frage("laut");
  entscheide(offene.lies()[0]!, false);
  expect(await erste).toBe(false);
  expect(await frage("laut")).toBe(false);
  void frage("leise");
  expect(offene.lies().map((o) => o.plugin.kennung)).toEqual(["leise"]);
});
