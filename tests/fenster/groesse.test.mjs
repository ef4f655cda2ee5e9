// A screen that shows everything twice as large has room for half of it.
import assert from "node:assert/strict";
import { before } from "node:test";
import { bis, starteFenster, test } from "./fenster.mjs";

let p, seite;
before(async () => {
  p = await starteFenster({ umgebung: { GDK_SCALE: "2" } });
  seite = p.seite;
});

test("the window is no larger than an enlarged screen", async () => {
  const groesse = await seite.frage(() => [devicePixelRatio, innerWidth * 2, innerHeight * 2]);
  assert.deepEqual([groesse[0], groesse[1] <= 1600, groesse[2] <= 1000], [2, true, true], `${groesse}`);
  // There is room for the list or for a message, and none is marked as read that nobody has seen.
  await seite.locator(".qd-zeile", { hasText: "Sommerfest" }).click();
  await seite.getByRole("heading", { name: "Sommerfest" }).waitFor();
  await seite.getByRole("button", { name: "Zur Liste" }).click();
  await seite.locator(".qd-zeile", { hasText: "Sommerfest" }).waitFor();
});

test("who searches, goes back or begins something finds the list in place of what was open", async () => {
  const fest = seite.locator(".qd-zeile", { hasText: "Sommerfest" });
  await fest.click();
  await seite.getByRole("heading", { name: "Sommerfest" }).waitFor();
  await seite.keyboard.press("Control+f");
  await seite.keyboard.type("Rostock");
  const treffer = seite.getByRole("listbox", { name: "Treffer" }).locator(".qd-zeile").first();
  await treffer.click();
  await treffer.waitFor({ state: "attached" });
  await seite.getByRole("button", { name: "Zur Liste" }).waitFor();
  await seite.keyboard.press("Escape");
  await treffer.waitFor();
  await seite.keyboard.press("Escape");
  await fest.waitFor();

  await seite.keyboard.press("Control+4");
  const aufgaben = seite.getByRole("listbox", { name: "Aufgaben" });
  await aufgaben.getByText("Rostock").first().click();
  await seite.getByRole("button", { name: "Zur Liste" }).waitFor();
  await seite.keyboard.press("Control+n");
  await seite.keyboard.type("Reifen wechseln\n");
  // It stands further down than the list shows.
  const alle = () => p.rufe("aufgaben", { nurOffene: true, konto: null });
  await bis(async () => (await alle()).some((a) => a.titel === "Reifen wechseln"), "the task is there");
});

test("a long letter has lines as wide as its window, and the first isn't below its buttons", async () => {
  await seite.keyboard.press("Control+1");
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await text.click();
  await brief.keyboard.type(`Anfang${" und so weiter".repeat(12)}${"\n".repeat(40)}Schluss`);
  const zuSehen = (wort) =>
    bis(
      () =>
        brief.getByText(wort).evaluate((e) => {
          const { left, top, height } = e.getBoundingClientRect();
          return e.contains(document.elementFromPoint(left + 2, top + height / 2));
        }),
      `${wort} is seen`,
    );
  await zuSehen("Schluss");
  await brief.keyboard.press("Control+Home");
  await zuSehen("Anfang");
  assert.ok(await brief.locator(".qd-brief").evaluate((e) => e.scrollWidth <= e.clientWidth));
});
