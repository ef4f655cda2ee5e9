// The settings page for company systems, with a simulated document search behind it.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { kundenregisterAnbinden, starteProgramm } from "./programm.mjs";

let p, seite;

before(async () => {
  p = await starteProgramm();
  await p.verbinde();
  seite = await p.oeffnePosteingang();
});
after(() => p?.beende());

const knopf = (name) => seite.getByRole("button", { name, exact: true });

test("an MCP server is connected, tried and removed", async () => {
  await seite.keyboard.press("Control+,");
  await knopf("Anbindungen").click();
  await knopf("Verbindung hinzufügen").click();
  await seite.getByRole("menuitem", { name: "Über einen MCP-Server" }).click();
  await seite.getByLabel("Name", { exact: true }).fill("Firmenwissen");
  await seite.getByLabel("Adresse des MCP-Servers").fill(p.gegenstellen.documents);
  await seite.getByLabel("Zugangsschlüssel").fill("falsch");
  await knopf("Werkzeuge abrufen").click();
  await seite.getByText("HTTP 401").waitFor();

  await seite.getByLabel("Zugangsschlüssel").fill(p.gegenstellen.documents_key);
  await knopf("Werkzeuge abrufen").click();
  const werkzeug = seite.getByRole("checkbox", { name: /dokumente_suchen/ });
  await werkzeug.waitFor();
  assert.equal(await werkzeug.isChecked(), false);
  await werkzeug.check();
  await seite.getByLabel("Wirkung").first().selectOption("lesen");
  await knopf("Speichern").click();
  await knopf("Probe …").click();
  await seite.getByLabel("Argumente").fill('{"frage": "Rabatt"}');
  await knopf("Ausprobieren").click();
  await seite.locator(".qd-ergebnis", { hasText: "Rabattstaffel" }).waitFor();
  await knopf("Schließen").last().click();

  await knopf("Zurück").click();
  await knopf("Entfernen …").click();
  await knopf("Entfernen").click();
  await seite.getByText("Firmenwissen", { exact: true }).waitFor({ state: "detached" });
  assert.deepEqual((await p.rufe("anbindungen_stand")).verbindungen, []);
  assert.deepEqual(p.klagen, []);
});

test("a request with a place-holder becomes a tool that can be tried", async () => {
  await kundenregisterAnbinden(seite, p.gegenstellen);
  await knopf("Probe …").click();
  await seite.getByLabel("Argumente", { exact: true }).fill('{"nummer": "K-1001"}');
  await knopf("Ausprobieren").click();
  await seite.locator(".qd-ergebnis", { hasText: "Hafenbetriebe Elbe AG" }).waitFor();
  assert.deepEqual(p.klagen, []);
});
