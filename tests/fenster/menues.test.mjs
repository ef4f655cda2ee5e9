// Menus and keys are the program's, whatever has the focus.
import assert from "node:assert/strict";
import { before } from "node:test";
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { bis, starteFenster, test } from "./fenster.mjs";

let p, seite;
const menue = () => seite.getByRole("menu");

before(async () => {
  p = await starteFenster();
  seite = p.seite;
});

for (const taste of ["ContextMenu", "Shift+F10"])
  test(`${taste} opens the menu of the message in the list`, async () => {
    const erste = seite.locator(".qd-zeile:not(.qd-ueberschrift)").first();
    await erste.click();
    await bis(() => erste.evaluate((e) => e.ariaSelected === "true"), "the message is chosen");
    await seite.keyboard.press(taste);
    await menue().getByRole("menuitem", { name: "Archivieren" }).waitFor();
    // No other one lies above it and has the keyboard.
    await seite.keyboard.press("Escape");
    await menue().waitFor({ state: "detached" });
  });

test("a link to a place in a message leads there", async () => {
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "eva@fremd.example",
    subject: "Inhalt",
    html: '<a href="#über uns">Über uns</a><p style="height: 3000px">Lang</p><p id="über uns">Ende</p>',
  });
  await seite.locator(".qd-zeile", { hasText: "Inhalt" }).click();
  const rahmen = seite.locator(".qd-mailrahmen");
  const stelle = await bis(() =>
    rahmen.evaluate((e) => {
      const link = e.contentDocument.querySelector("a[href^='#']")?.getBoundingClientRect();
      const { x, y } = e.getBoundingClientRect();
      return link && { x: x + link.x + link.width / 2, y: y + link.y + link.height / 2 };
    }),
  );
  await seite.mouse.click(stelle);
  await bis(() => rahmen.evaluate((e) => e.getBoundingClientRect().y < -1000), "its end is shown");
});

test("the button of a menu closes it, and a right click elsewhere opens the next one", async () => {
  const zeile = (n) => seite.locator(".qd-zeile[role=option]").nth(n);
  const mehr = seite.getByRole("toolbar", { name: "Nachricht" }).getByRole("button", { name: "Mehr" });
  await zeile(0).click();
  await mehr.click();
  await menue().waitFor();
  await mehr.click();
  await seite.keyboard.press("ArrowDown"); // is for the list again
  await bis(() => zeile(1).evaluate((e) => e.ariaSelected === "true"), "the next message is chosen");
  assert.equal(await menue().count(), 0);
  await mehr.click();
  await menue().waitFor();
  await zeile(2).click({ button: "right" });
  await menue().getByRole("menuitem", { name: "Archivieren" }).waitFor();
  await seite.keyboard.press("Escape");
  await menue().waitFor({ state: "detached" });
});

test("a click into a message's text closes the reminders, and another window doesn't", async () => {
  const beginnMs = Date.now() + 600_000;
  const termin = { titel: "Anruf", beginnMs, endeMs: beginnMs + 600_000, ganztaegig: false };
  await p.rufe("termin_speichern", termin);
  await p.rufe("erinnerung_einstellen", { minuten: 15 });
  await seite.locator(".qd-zeile", { hasText: "Technik & Praxis" }).click();
  const tafel = seite.getByRole("region", { name: "Erinnerungen" });
  await seite.locator(".qd-glocke").click();
  await tafel.waitFor();
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("An", { exact: true }).click();
  assert.equal(await seite.frage(() => document.hasFocus()), false);
  assert.equal(await tafel.count(), 1);
  await seite.locator(".qd-mailrahmen").click();
  await tafel.waitFor({ state: "detached" });
});

test("after a click into a message's text its keys still work", async () => {
  await seite.locator(".qd-zeile", { hasText: "Technik & Praxis" }).click();
  await seite.locator(".qd-mailrahmen").click();
  await seite.keyboard.press("Control+2");
  await seite.locator("[data-termin]").first().waitFor();
});

test("after a message was dragged into a folder an appointment follows the mouse", async () => {
  await seite.keyboard.press("Control+1");
  const zeile = seite.locator(".qd-zeile", { hasText: "Technik & Praxis" });
  const ordner = seite.getByRole("treeitem", { name: "Reisen" });
  const ziel = seite.locator("[class*=qd-ziel-]", { hasText: "Reisen" });
  await seite.mouse.drag(await zeile.stelle(), await ordner.stelle(), () => ziel.count());
  await seite.getByText("Nachricht nach „Reisen“ verschoben").waitFor();
  await seite.keyboard.press("Control+2");
  const von = await seite.locator(".qd-termin-block").first().stelle();
  await seite.mouse.drag(von, { ...von, y: von.y + 60 }, () => seite.locator(".qd-schwebt").count());
});

test("Strg+1 leads out of a plugin's page", async () => {
  const wurzel = new URL("../..", import.meta.url).pathname;
  const quelle = join(process.env.HOME, "kundenakte.zip");
  execFileSync(join(wurzel, "scripts/plugin-packen"), [join(wurzel, "tests/plugin/kundenakte"), quelle]);
  const zugestimmt = ["mail-lesen", "aufgaben-schreiben", "kalender-schreiben"];
  await p.rufe("plugin_einspielen", { quelle, zugestimmt });
  const stand = await bis(async () => {
    const jetzt = await p.rufe("plugin_hol_stand");
    return !jetzt.laeuft && jetzt;
  });
  assert.equal(stand.phase, "fertig", JSON.stringify(stand));
  await p.starteNeu();
  await seite.getByRole("button", { name: "Kunden", exact: true }).click();
  const gast = seite.locator("iframe[title=Kunden]");
  await gast.click();
  await bis(() => gast.hatFokus());
  await seite.keyboard.press("Control+1");
  await seite.locator(".qd-zeile").first().waitFor();
  await gast.waitFor({ state: "detached" });
});

test("keys that are pressed in a menu are for the menu, whatever text had the cursor", async () => {
  await seite.ansicht("Notizen");
  await seite.locator(".qd-notiz", { hasText: "Drehmomente" }).click();
  const text = seite.getByRole("textbox", { name: "Text der Notiz" });
  await text.click();
  const vorher = await text.innerText();
  await seite.keyboard.press("Control+a", "Control+c");
  const eintrag = (name) => menue().locator("button", { hasText: name });
  for (const [knopf, tasten, gemeint] of [
    ["Verschieben", ["n", "BackSpace", "Control+v", "b"], "Besprechungen"],
    ["Schriftfarbe", ["BackSpace", "r"], "Rot"],
  ]) {
    await seite.getByRole("button", { name: knopf, exact: true }).click();
    await eintrag(gemeint).waitFor();
    await seite.keyboard.press(...tasten);
    await bis(() => eintrag(gemeint).hatFokus(), `${gemeint} has the keys`);
    await seite.keyboard.press("Escape");
    await menue().waitFor({ state: "detached" });
    assert.equal(await text.innerText(), vorher);
    await bis(() => text.hatFokus(), "one writes on in the text");
  }
});
