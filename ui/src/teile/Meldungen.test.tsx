import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { invoke } from "../aufruf";
import { zeige } from "../zustand/weg";
import { melde, meldeFehler, Meldungen } from "./Meldungen";

const ort = document.body.appendChild(document.createElement("div"));
const wurzel = createRoot(ort);
const texte = () => {
  flushSync(() => undefined);
  return [...ort.querySelectorAll(".qd-meldung span")].map((e) => e.textContent);
};
const scheitere = (name: string, args = {}) =>
  invoke(name, args).catch((e: unknown) => meldeFehler(e, `${name}.`));
const druecke = () => dispatchEvent(new KeyboardEvent("keydown", { key: "a" }));

beforeEach(async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  vi.stubGlobal("fetch", () => Promise.resolve(new Response('"Nein."', { status: 400 })));
  flushSync(() => wurzel.render(<Meldungen />));
  for (const zu of ort.querySelectorAll<HTMLElement>("[title=Schließen], [aria-label=Schließen]")) zu.click();
  zeige("mail");
});
afterAll(() => wurzel.unmount());

test("a failure goes when the same is tried again, and when its view is left", async () => {
  await scheitere("verschieben", { id: "1" });
  await scheitere("verschieben", { id: "2" });
  expect(texte()).toEqual(["verschieben. Nein."]);
  await scheitere("loeschen", { id: "1" });
  vi.advanceTimersByTime(1500);
  await scheitere("verschieben", { id: "3" });
  expect(texte()).toEqual(["loeschen. Nein.", "verschieben. Nein."]);
  vi.advanceTimersByTime(1500);
  vi.stubGlobal("fetch", () => Promise.resolve(new Response("null")));
  await invoke("verschieben", { id: "3" });
  expect(texte()).toEqual(["loeschen. Nein."]);
  zeige("kalender");
  expect(texte()).toEqual([]);
});

test("what came in the moment in which somebody went elsewhere is still told there", async () => {
  await scheitere("verschieben");
  zeige("kalender");
  expect(texte()).toHaveLength(1);
});

test("a failure waits for somebody to read it, and what offers a way out for its answer", async () => {
  melde("Bild fehlt.", "fehler");
  melde("Nicht gespeichert.", "fehler", { tat: { text: "Noch einmal", tu: () => undefined } });
  vi.advanceTimersByTime(3_600_000);
  druecke();
  expect(texte()).toHaveLength(2);
  vi.advanceTimersByTime(11_000);
  druecke();
  expect(texte()).toEqual(["Nicht gespeichert."]);
});

test("nothing moves that stands there", () => {
  vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockReturnValue(40);
  const nimmWeg = melde("unten");
  melde("Mitte", "gut", { dauerMs: 9000 });
  const platz = (text: string) =>
    [...ort.querySelector(".qd-meldungen")!.children].findIndex((e) => e.textContent?.includes(text));
  flushSync(() => undefined);
  const davor = platz("Mitte");
  nimmWeg();
  flushSync(() => undefined);
  expect([platz("unten"), platz("Mitte")]).toEqual([-1, davor]);
  melde("oben");
  flushSync(() => undefined);
  expect([platz("Mitte"), platz("oben")]).toEqual([davor, davor + 1]);
});
