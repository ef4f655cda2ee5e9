import { expect, test, vi } from "vitest";
import { verfasse } from "./fenster";

document.hasFocus = () => true;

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

test("a letter that is ordered once more before it is there is one", async () => {
  const gerufen: string[] = [];
  vi.stubGlobal("fetch", (wohin: string) => {
    gerufen.push(wohin);
    return Promise.resolve(new Response("null"));
  });
  const briefe = () => gerufen.filter((wohin) => /fenster_oeffnen/.test(wohin)).length;
  const antwort = { mailId: "m1", konto: "ich", modus: "antwort" as const };
  await Promise.all([verfasse(antwort), verfasse(antwort)]);
  expect(briefe()).toBe(1);
  await verfasse({ ...antwort, mailId: "m2" });
  expect(briefe()).toBe(2);
  dispatchEvent(new Event("pointerdown")); // back at work here
  await verfasse(antwort);
  expect(briefe()).toBe(3);
});
