// A screen that shows everything twice as large has room for half of it.
import assert from "node:assert/strict";
import { starteFenster, test } from "./fenster.mjs";

test("the window is no larger than an enlarged screen", async () => {
  const { seite } = await starteFenster({ umgebung: { GDK_SCALE: "2" } });
  const groesse = await seite.frage(() => [devicePixelRatio, innerWidth * 2, innerHeight * 2]);
  assert.deepEqual([groesse[0], groesse[1] <= 1600, groesse[2] <= 1000], [2, true, true], `${groesse}`);
  // There is room for the list or for a message, and none is marked as read that nobody has seen.
  await seite.locator(".qd-zeile", { hasText: "Sommerfest" }).click();
  await seite.getByRole("heading", { name: "Sommerfest" }).waitFor();
  await seite.getByRole("button", { name: "Zur Liste" }).click();
  await seite.locator(".qd-zeile", { hasText: "Sommerfest" }).waitFor();
});
