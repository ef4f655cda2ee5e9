// What the assistant remembers, from a sentence in the chat to its deletion, in the real pages.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { bis, halteAuf, kundenregisterAnbinden, starteProgramm } from "./programm.mjs";

let p, seite;

async function sage(text) {
  const revision = async () =>
    (await p.rufe("agent_gedaechtnis_stand", { gespraech: 1 })).intelligenz.revision;
  const bisher = await revision();
  await p.rufe("agent_senden", { text, gespraech: 1 });
  // It learns once it has answered.
  await bis(async () => (await revision()) !== bisher, text);
}

before(async () => {
  p = await starteProgramm({ nachrichten: 5, kontakte: 5 });
  await p.verbinde();
  await p.rufe("modell_setzen", {
    url: p.gegenstellen.model,
    modell: "Probemodell",
    schluessel: null,
  });
  await sage("Merk dir zu Nordhafen: Die Kündigungsfrist beträgt drei Monate.");
  await sage("Merk dir zu Nordhafen: Die Kündigungsfrist beträgt sechs Monate.");
  await sage("Merk dir zu Büro: Der Code <b>Rot</b> ist für Eiliges.");
  seite = await p.oeffneHauptfenster();
  await seite.getByRole("button", { name: "Einstellungen" }).click();
  await seite.getByRole("button", { name: "Kontext und Gedächtnis" }).click();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const teil = (name) =>
  seite.getByRole("navigation", { name: "Teile des Gedächtnisses" }).getByRole("button", { name }).click();
const neuLaden = async () => {
  await seite.reload();
  await seite.getByRole("button", { name: "Kontext und Gedächtnis" }).click();
};
const knopf = (name) => seite.getByRole("button", { name, exact: true });
const zeile = (name) => seite.getByRole("button", { name, expanded: false });

test("a contradiction comes first, with what was really said, and a decision settles it", async () => {
  await seite.getByRole("heading", { name: "Ein Widerspruch" }).waitFor();
  await knopf("Im Gespräch nachlesen").first().click();
  await seite.getByRole("dialog").getByText("Merk dir zu Nordhafen:").waitFor();
  assert.equal(await seite.locator("dialog mark").innerText(), "Die Kündigungsfrist beträgt sechs Monate");
  await knopf("Schließen").click();

  // The memory moves on before the page hears of it: the decision is not taken, and the page says so.
  const lassWissen = await halteAuf(seite, "agent_gedaechtnis_stand");
  const { intelligenz } = await p.rufe("agent_gedaechtnis_stand", {
    gespraech: 1,
  });
  const buero = intelligenz.faeden.find((f) => f.titel === "Büro");
  await p.rufe("agent_gedaechtnis_pflegen", {
    gespraech: 1,
    revision: intelligenz.revision,
    befehl: { art: "umbenennen", faden: buero.id, titel: "Kanzlei" },
  });
  await knopf("Als gültig übernehmen").first().click();
  await lassWissen();
  await seite.getByText("Nicht übernommen: Das Gedächtnis hat sich inzwischen geändert.").waitFor();
  await seite.getByText("Kanzlei", { exact: true }).waitFor();
  await knopf("Als gültig übernehmen").first().click();
  await seite.getByRole("heading", { name: "Ein Widerspruch" }).waitFor({ state: "detached" });
  const danach = await p.rufe("agent_gedaechtnis_stand", { gespraech: 1 });
  assert.deepEqual(danach.intelligenz.erinnerungen.map((e) => [e.text, e.offeneKonflikte]).sort(), [
    ["Merk dir zu Büro: Der Code <b>Rot</b> ist für Eiliges.", 0],
    ["Merk dir zu Nordhafen: Die Kündigungsfrist beträgt sechs Monate.", 0],
  ]);
});

test("a fact is pinned until a day, excluded and taken back", async () => {
  await zeile(/<b>Rot<\/b>/).click();
  await knopf("Anheften und Gültigkeit").click();
  await seite.getByLabel("Anheften", { exact: false }).check();
  await seite.getByLabel("Gilt bis einschließlich").fill("2020-05-31");
  await knopf("Speichern").click();
  await seite.getByText("Abgelaufen", { exact: true }).waitFor();
  assert.equal(await seite.getByLabel("Gilt bis einschließlich").inputValue(), "31. Mai 2020");
  await knopf("Ausschließen").click();
  await seite.getByRole("dialog").getByRole("button", { name: "Ausschließen" }).click();
  await seite.getByText("Ausgeschlossen", { exact: true }).waitFor();
  // A yes counts only when the button has stood still for a while.
  await knopf("Als gültig übernehmen").scrollIntoViewIfNeeded();
  await seite.waitForTimeout(1500);
  await knopf("Als gültig übernehmen").click();
  await seite.getByText("Ausgeschlossen", { exact: true }).waitFor({ state: "detached" });
});

test("what the filter does not find is looked for in the conversations", async () => {
  await seite.getByLabel("Erinnerungen durchsuchen").fill("drei Monate");
  await seite.getByText("Keine Erinnerung passt dazu.").waitFor();
  await seite.getByRole("button", { name: /In den Gesprächen/ }).click();
  await seite.getByText("Merk dir zu Nordhafen: Die Kündigungsfrist beträgt drei Monate.").waitFor();
});

test("threads are put in order, and the last change is taken back", async () => {
  await teil("Themen");
  await knopf("Zusammenführen …").first().click();
  await seite.getByRole("dialog").getByRole("button", { name: "Zusammenführen" }).click();
  await seite.getByText("2 Erinnerungen").waitFor();
  await knopf("Rückgängig").click();
  await seite.getByText("Zurückgenommen.").waitFor();
  await bis(async () => (await seite.getByText("1 Erinnerung ·").count()) === 2);
  await knopf("Umbenennen …").first().click();
  await seite.getByLabel("Titel").fill("nordhafen");
  await knopf("Umbenennen").click();
  await seite.getByText("Dieser Thementitel ist bereits vorhanden").waitFor();
  await knopf("Abbrechen").click();
});

test("a summary of old messages can be kept out of the memory", async () => {
  await teil("Lernen und Lesen");
  await seite.getByText("Für die letzte Antwort war das Kontextfenster").waitFor();
  await seite.getByText("Grenzen des Kontextfensters einstellen").click();
  await seite.getByLabel("Nie zusammenfassen").fill("2");
  await knopf("Speichern").click();
  await seite.getByText("Gespeichert.").last().waitFor();
  await p.rufe("agent_senden", { text: "Fass das Gespräch zusammen", gespraech: 1 });
  await bis(async () => !(await p.rufe("agent_stand", { gespraech: 1 })).wartend);
  await neuLaden();
  await teil("Zusammenfassungen");
  await seite.getByText("Es begann mit: Merk dir zu Nordhafen").waitFor();
  await knopf("Ausschließen").click();
  await knopf("Wieder verwenden").waitFor();
});

/** What the program's files hold of it. */
const inDateien = async (worte) => {
  const namen = await readdir(p.daten, {
    recursive: true,
    withFileTypes: true,
  });
  const dateien = namen.filter((n) => n.isFile()).map((n) => readFile(join(n.parentPath ?? n.path, n.name)));
  const inhalt = await Promise.all(dateien);
  return worte.filter((wort) => inhalt.some((datei) => datei.includes(wort)));
};

test("what the user takes back is gone from the files in the same moment", async () => {
  await p.rufe("agent_merken", { art: "erinnerung", text: "Kranichfeder" });
  await teil("Erinnerungen");
  await seite.getByRole("listitem").filter({ hasText: "Kranichfeder" }).getByRole("button").click();
  await seite.getByRole("dialog").getByRole("button", { name: "Löschen" }).click();
  await seite.getByText("Gelöscht.").waitFor();
  assert.deepEqual(await inDateien(["Kranichfeder"]), []);
});

test("deleting says why it is not possible, then what is lost, asks twice, and leaves nothing", async () => {
  // Words that only the memory has. The chat itself stays.
  const worte = ["Silberfuchs", "Moorlicht", "Es begann mit"];
  await teil("Themen");
  await knopf("Umbenennen …").first().click();
  await seite.getByLabel("Titel").fill("Silberfuchs");
  await knopf("Umbenennen").click();
  await seite.getByText("Silberfuchs").waitFor();
  await p.rufe("agent_merken", {
    art: "erinnerung",
    text: "Die Runde heißt Moorlicht.",
  });
  assert.deepEqual(await inDateien(worte), worte);

  await teil("Aufbewahrung");
  await seite.getByText("Das gesamte Themenarchiv ruht noch nicht lange genug.").waitFor();
  await seite.getByText("Angeheftete Erinnerungen schützen dieses Archiv.").waitFor();
  assert.ok(await knopf("Löschvorschau erstellen").isDisabled());
  await seite.getByLabel(/^Aufbewahrungsregel/).check();
  await seite.getByLabel("Ruhezeit in Tagen").fill("1");
  await knopf("Speichern").click();
  await seite.getByText("Aufbewahrungsregel ist noch nicht aktiviert.").waitFor({ state: "detached" });
  await knopf("Ansehen").click();
  await zeile(/<b>Rot<\/b>/).click();
  await knopf("Anheften und Gültigkeit").click();
  await seite.getByLabel("Anheften", { exact: false }).uncheck();
  await knopf("Speichern").click();
  await seite.getByText("Angeheftet", { exact: true }).waitFor({ state: "detached" });

  // Two days later.
  const gealtert = [
    "nachrichten",
    "wissen",
    "gedaechtnis_versionen",
    "gedaechtnis_pflege_protokoll",
    "gedaechtnis_aktivitaet",
  ]
    .map((tabelle) => `UPDATE ${tabelle} SET zeit=zeit-172800000;`)
    .join("");
  execFileSync("sqlite3", [join(p.daten, "mitarbeiter.db")], {
    input: `.timeout 5000\nBEGIN IMMEDIATE;${gealtert}COMMIT;`,
  });
  await neuLaden();
  await teil("Aufbewahrung");
  const vorschau = seite.getByRole("region", { name: "Löschvorschau" });
  const loeschen = vorschau.getByRole("button", {
    name: "Endgültig bereinigen",
  });

  // Whatever happens after the preview makes it worthless.
  await knopf("Löschvorschau erstellen").click();
  await vorschau.getByText("2 Erinnerungen mit ihrem Verlauf").waitFor();
  assert.ok(await loeschen.isDisabled());
  await p.rufe("agent_gespraech_aendern", {
    id: 1,
    titel: "Mandate",
    archiviert: false,
  });
  await vorschau.getByRole("checkbox").check();
  await loeschen.click();
  await seite.getByText("Seit der Vorschau wurde weitergearbeitet.").waitFor();
  assert.deepEqual(await inDateien(worte), worte);

  await knopf("Löschvorschau erstellen").click();
  await vorschau.getByRole("checkbox").check();
  await loeschen.click();
  await seite.getByText("Das Gedächtnis zu diesem Thema ist gelöscht.").waitFor();
  assert.deepEqual(await inDateien(worte), []);
  const { intelligenz, aufbewahrung } = await p.rufe("agent_gedaechtnis_stand", { gespraech: 1 });
  assert.deepEqual([intelligenz.erinnerungen, intelligenz.faeden], [[], []]);
  assert.ok(aufbewahrung.erhalten.originale > 0);
});

test("a deletion that the program does not confirm counts as failed", async () => {
  const frei = async (route) => {
    const antwort = await route.fetch();
    const wert = await antwort.json();
    Object.assign(wert.aufbewahrung ?? wert, {
      moeglich: true,
      schutzgruende: [],
    });
    await route.fulfill({ response: antwort, json: wert });
  };
  await seite.route("**/aufruf/agent_gedaechtnis_stand*", frei);
  await seite.route("**/aufruf/agent_bereinigung_vorschau*", frei);
  await seite.route("**/aufruf/agent_bereinigung_ausfuehren*", (route) => route.fulfill({ json: null }));
  await neuLaden();
  await teil("Aufbewahrung");
  await knopf("Löschvorschau erstellen").click();
  const vorschau = seite.getByRole("region", { name: "Löschvorschau" });
  await vorschau.getByRole("checkbox").check();
  await vorschau.getByRole("button", { name: "Endgültig bereinigen" }).click();
  await seite.getByText("Die Bereinigung wurde nicht bestätigt.").waitFor();
  await seite.unrouteAll({ behavior: "wait" });
});

test("a fact is compared with the system that knows better", async () => {
  await sage("Merk dir zu Elbe: Die Firma ist Hafenbetriebe Elbe AG.");
  await knopf("Anbindungen").click();
  await kundenregisterAnbinden(seite, p.gegenstellen);
  await knopf("Probe …").waitFor();

  await knopf("Kontext und Gedächtnis").click();
  await zeile(/Hafenbetriebe/).click();
  await knopf("Anheften und Gültigkeit").click();
  await seite.getByText("Mit einem Fachsystem vergleichen").click();
  await seite.getByLabel("Nachsehen mit").selectOption("Kunden: Liest einen Kunden.");
  await seite.getByLabel("Art des Eintrags").fill("Kunde");
  await seite.getByLabel("Anfrage", { exact: true }).fill('{"nummer": "K-1001"}');
  await seite.getByLabel("Kennung").fill("K-1001");
  await seite.getByLabel("Pfad in der Anfrage").first().fill("/nummer");
  await seite.getByLabel("Pfad in der Antwort").first().fill("/nummer");
  await seite.getByLabel("Erwarteter Wert").fill('"Hafenbetriebe Elbe AG"');
  await seite.getByLabel("Pfad des Werts in der Antwort").fill("/firma");
  await knopf("Speichern").click();
  await seite.getByText("Quelle zu prüfen").waitFor();
  await knopf("Quelle prüfen").click();
  await seite.getByText("Quelle stimmt").waitFor();
});
