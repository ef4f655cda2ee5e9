// Files of this computer: looking around, saving attachments, and folders that don't answer.
import assert from "node:assert/strict";
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { starteProgramm } from "./programm.mjs";

const HEIM = process.env.HOME;
let p, seite;

before(async () => {
  for (const ordner of ["Documents", "Downloads", "Documents/Pläne"])
    mkdirSync(join(HEIM, ordner), { recursive: true });
  writeFileSync(join(HEIM, "Documents", "Übersicht.txt"), "Inhalt");
  writeFileSync(Buffer.concat([Buffer.from(join(HEIM, "Downloads", "alt-")), Buffer.from([0xe4])]), "x");
  writeFileSync(join(HEIM, "Documents", "Bild\u202Egpj.txt"), "Kein Bild");
  p = await starteProgramm();
  await p.verbinde();
  seite = await p.oeffnePosteingang();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const ort = (name) => seite.getByRole("navigation", { name: "Orte" }).getByRole("button", { name });

test("a file from disk goes into a new message", async () => {
  await seite.keyboard.press("Control+6");
  await ort("Dokumente").click();
  await seite.getByRole("option", { name: /Übersicht.txt/ }).click({ button: "right" });
  const brief = await p.neuesFenster(() =>
    seite.getByRole("menuitem", { name: "An neue Nachricht anhängen" }).click(),
  );
  await brief.getByRole("region", { name: "Anhänge" }).getByText("Übersicht.txt").waitFor();
  // A page behind another one is drawn once a second.
  await brief.close();
});

test("the keyboard leads into folders and out again", async () => {
  await seite.getByRole("option", { name: /Pläne/ }).click();
  await seite.getByRole("listbox").press("Backspace");
  await seite.getByRole("option", { name: /Documents/, selected: true }).waitFor();
  await seite.keyboard.press("Enter");
  await seite.getByRole("option", { name: /Übersicht/ }).waitFor();
  await seite.keyboard.press("End");
  await seite.getByRole("option", { name: /Übersicht/, selected: true }).waitFor();
});

test("a name that is to look like another one shows how it ends, and opens its file", async () => {
  await seite.getByRole("option", { name: "Bild\uFFFDgpj.txt" }).dblclick();
  await seite.getByRole("dialog").getByText("Kein Bild").waitFor();
  await seite.keyboard.press("Escape");
});

test("a link leads into its folder, also where a file is chosen", async () => {
  symlinkSync(join(HEIM, "Documents"), join(HEIM, "Downloads", "Zu den Akten"));
  await ort("Downloads").click();
  await seite.getByRole("option", { name: "Zu den Akten" }).dblclick();
  await seite.getByRole("option", { name: /Übersicht/ }).waitFor();
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByRole("button", { name: "Anhängen" }).click();
  const dialog = brief.getByRole("dialog");
  await dialog.getByRole("button", { name: "Downloads" }).first().click();
  await dialog.getByRole("option", { name: "Zu den Akten" }).click();
  await dialog.getByRole("button", { name: "Anhängen" }).click();
  await dialog.getByRole("option", { name: /Übersicht/ }).click();
  await dialog.getByRole("button", { name: "Anhängen" }).click();
  await brief.getByRole("region", { name: "Anhänge" }).getByText("Übersicht.txt").waitFor();
  await brief.close();
  await ort("Dokumente").click();
});

test("several files are chosen with the keyboard or with the mouse", async () => {
  for (const name of ["Auswahl 1.txt", "Auswahl 2.txt", "Auswahl 3.txt"])
    writeFileSync(join(HEIM, "Downloads", name), name);
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByRole("button", { name: "Anhängen" }).click();
  const dialog = brief.getByRole("dialog");
  await dialog.getByRole("button", { name: "Downloads" }).click();
  await dialog.getByRole("option", { name: /Auswahl 1/ }).click();
  for (const taste of ["ArrowDown", "ArrowDown", "ArrowUp"]) await brief.keyboard.press(`Shift+${taste}`);
  await dialog.getByText("2 Dateien gewählt").waitFor();
  await dialog.getByRole("option", { name: /Auswahl 3/ }).click();
  await dialog.getByRole("option", { name: /Auswahl 1/ }).click({ modifiers: ["Shift"] });
  await dialog.getByText("3 Dateien gewählt").waitFor();
  await dialog.getByRole("option", { name: /Auswahl 3/ }).click({ modifiers: ["Control"] });
  await dialog.getByText("2 Dateien gewählt").waitFor();
  await brief.keyboard.press("Tab");
  await dialog.getByRole("button", { name: "Anhängen" }).click();
  const anlagen = brief.getByRole("region", { name: "Anhänge" });
  for (const name of ["Auswahl 1.txt", "Auswahl 2.txt"]) await anlagen.getByText(name).waitFor();
  assert.equal(await anlagen.getByText("Auswahl 3.txt").count(), 0);
  await brief.close();
});

test("a folder that doesn't answer leaves the others usable", async () => {
  let antworte;
  await seite.route("**/ordner_lesen*", async (weg) => {
    if (weg.request().postData().includes("Pläne")) await new Promise((fertig) => (antworte = fertig));
    await weg.continue().catch(() => undefined);
  });
  await seite.getByRole("option", { name: /Pläne/ }).dblclick();
  await seite.getByText("antwortet noch nicht").waitFor();
  await ort("Downloads").click();
  await seite.getByRole("option", { name: /alt-\uFFFD/ }).waitFor();
  antworte();
  await seite.unroute("**/ordner_lesen*");
  await seite.getByRole("option", { name: /alt-/ }).waitFor();
});

test("an attachment is saved where the user says, and replaces a file only after a question", async () => {
  await seite.keyboard.press("Control+1");
  await seite.locator(".qd-zeile:has(.ph-paperclip)").first().click();
  const speichere = async () => {
    await seite
      .getByRole("button", { name: /^Mehr zu/ })
      .first()
      .click();
    await seite.getByRole("menuitem", { name: "Speichern unter …" }).click();
    const dialog = seite.getByRole("dialog");
    await dialog.getByRole("button", { name: "Dokumente" }).click();
    await dialog.getByText("Übersicht.txt").click();
    await dialog.getByRole("button", { name: "Speichern" }).click();
  };
  await speichere();
  await seite.getByRole("button", { name: "Abbrechen" }).click();
  assert.equal(readFileSync(join(HEIM, "Documents", "Übersicht.txt"), "utf8"), "Inhalt");
  await speichere();
  await seite.getByRole("button", { name: "Ersetzen" }).click();
  await seite.getByText(/^Abgelegt: .*Übersicht\.txt$/).waitFor();
  assert.notEqual(readFileSync(join(HEIM, "Documents", "Übersicht.txt"), "utf8"), "Inhalt");
});
