import { expect, test, vi } from "vitest";
import { verfasse } from "./fenster";

test("a correction typed before the new window is there puts no message away", async () => {
  vi.stubGlobal("fetch", () => Promise.resolve(new Response("null")));
  const angekommen: string[] = [];
  addEventListener("keydown", (e) => void angekommen.push(e.key));
  const druecke = (key: string) => dispatchEvent(new KeyboardEvent("keydown", { key, cancelable: true }));

  druecke("Backspace");
  await verfasse({});
  druecke("Backspace");
  druecke("Delete");
  druecke("ArrowDown");
  druecke("Delete");
  expect(angekommen).toEqual(["Backspace", "ArrowDown", "Delete"]);
});
