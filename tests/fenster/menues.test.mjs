// Menus and keys are the program's, whatever has the focus.
import { before } from "node:test";
import { starteFenster, test } from "./fenster.mjs";

let p, seite;
const menue = () => seite.getByRole("menu");

before(async () => {
  p = await starteFenster();
  seite = p.seite;
});

for (const taste of ["ContextMenu", "Shift+F10"])
  test(`${taste} opens the menu of the message in the list`, async () => {
    await seite.locator(".qd-zeile:not(.qd-ueberschrift)").first().click();
    await seite.keyboard.press(taste);
    await menue().getByRole("menuitem", { name: "Archivieren" }).waitFor();
    // No other one lies above it and has the keyboard.
    await seite.keyboard.press("Escape");
    await menue().waitFor({ state: "detached" });
  });

test("after a click into a message's text its keys still work", async () => {
  await seite.locator(".qd-zeile", { hasText: "Technik & Praxis" }).click();
  await seite.locator(".qd-mailrahmen").click();
  await seite.keyboard.press("Control+2");
  await seite.locator("[data-termin]").first().waitFor();
});
