// Keys and clicks reach a page that has no time for them in the order in which somebody made them.
import assert from "node:assert/strict";
import { before } from "node:test";
import { bis, starteFenster, test } from "./fenster.mjs";

let p, seite;
const knopf = (name) => seite.getByRole("button", { name, exact: true });

before(async () => {
  p = await starteFenster();
  seite = p.seite;
  await seite
    .getByRole("navigation", { name: "Ansichten" })
    .getByRole("button", { name: "Kalender" })
    .click();
  await seite.locator("[data-termin]").first().waitFor();
});

test("an appointment is saved with all that was typed, each word in its field", async () => {
  await seite.keyboard.press("Control+n");
  const formular = seite.getByRole("dialog", { name: "Neuer Termin" });
  await formular.getByLabel("Titel").waitFor();
  const [ort, speichern] = [await formular.getByLabel("Ort").stelle(), await knopf("Speichern").stelle()];
  await p.gelaehmt(async () => {
    await seite.keyboard.type("Richtfest am Nordkai");
    await seite.mouse.click(ort);
    await seite.keyboard.type("Kantine im dritten Stock");
    await seite.mouse.click(speichern);
  });
  await formular.waitFor({ state: "detached" });
  const termin = await bis(async () =>
    (await p.rufe("termine", { vonMs: 0, bisMs: 4e12 })).find((t) => t.titel.startsWith("Richtfest")),
  );
  assert.equal(termin.titel, "Richtfest am Nordkai");
  assert.equal(termin.ort, "Kantine im dritten Stock");
});

test("a letter goes out with its last words", async () => {
  await seite.keyboard.press("Control+1");
  const brief = await p.neuesFenster(() => knopf("Neue Nachricht").click());
  await brief.getByLabel("An", { exact: true }).click();
  await brief.keyboard.type("bernd.jaeger@nordlicht.example");
  await brief.getByLabel("Betreff").click();
  await brief.keyboard.type("Abnahme");
  await brief.locator(".qd-schreibfeld-text").click();
  const senden = await brief.getByRole("button", { name: "Senden" }).stelle();
  await p.gelaehmt(async () => {
    await brief.keyboard.type("Bitte sperrt den Kran, bis ich da bin");
    await brief.mouse.click(senden);
  });
  const post = await bis(async () => (await p.steuere("sent")).find((m) => m.subject === "Abnahme"));
  assert.match(JSON.stringify(post), /bis ich da bin/);
});

test("a letter keeps its last words when the session ends", async () => {
  const brief = await p.neuesFenster(() => knopf("Neue Nachricht").click());
  await brief.locator(".qd-schreibfeld-text").click();
  await p.gelaehmt(() => brief.keyboard.type("Der Kran steht still"));
  await p.starteNeu({ durch: "SIGTERM" });
  const begonnen = async () => JSON.stringify(await p.rufe("angefangenes", { anfang: "brief/" }));
  await bis(async () => /Der Kran steht still/.test(await begonnen()), "every word is kept");
});

test("what is typed before the page of its window is there stands in the letter", async () => {
  await p.neuesFenster(() => seite.keyboard.press("Control+n")); // takes the page that is kept ready
  const brief = await p.neuesFenster(() => knopf("Neue Nachricht").click());
  await p.gelaehmt(async () => {
    await brief.mouse.click({ x: 500, y: 20 }); // between the buttons
    await brief.keyboard.type("bernd");
  });
  await brief.getByLabel("An", { exact: true }).hatWert("bernd");
});

test("a message is deleted by the key that follows the click on it", async () => {
  await seite.keyboard.press("Control+1");
  const zeile = (betreff) => seite.locator(".qd-zeile", { hasText: betreff });
  for (const betreff of ["Sommerfest", "Technik & Praxis", "Kein Betreff"]) {
    const [weg, ziel] = [await zeile("Kostenrunde").stelle(), await zeile(betreff).stelle()];
    await p.gelaehmt(async () => {
      await seite.mouse.move(weg);
      await seite.mouse.click(ziel);
      await seite.keyboard.press("Delete");
    });
    await zeile(betreff).waitFor({ state: "detached" });
  }
});

test("clicking twice does what one click would do, and nothing to what it has brought there", async () => {
  const ansicht = (name) => seite.ansicht(name);
  await ansicht("Aufgaben");
  const offene = async () => (await p.rufe("aufgaben", { nurOffene: true })).map((a) => a.titel);
  const vorher = await offene();
  const erste = seite.getByRole("listbox", { name: "Aufgaben" }).getByRole("option").first();
  const titel = await erste.locator(".qd-aufgabe-titel").innerText();
  await erste.locator(".qd-haken").dblclick();
  await seite.getByText(`„${titel}“ ist erledigt.`).waitFor();
  await bis(async () => (await offene()).length < vorher.length);
  assert.deepEqual(
    vorher.filter((t) => t !== titel),
    await offene(),
  );

  await ansicht("Kalender");
  await knopf("Neuer Termin").dblclick();
  await seite.getByRole("dialog", { name: "Neuer Termin" }).getByLabel("Titel").click();
  await seite.keyboard.press("Escape");
  await seite.locator("[data-termin]").first().dblclick();
  await knopf("Bearbeiten").waitFor();
  await seite.keyboard.press("Escape");

  await ansicht("E-Mail");
  const geoeffnet = [];
  const offen = async (art) => {
    const name = await bis(async () => {
      const neue = (await p.ereignisse()).filter((e) => e.art === "fenster_offen");
      geoeffnet.push(...neue.map((e) => e.fenster));
      return geoeffnet.find((fenster) => fenster.startsWith(art));
    }, `a window for ${art}`);
    await p.fenster(name);
  };
  await p.ereignisse();
  await knopf("Neue Nachricht").dblclick();
  await offen("verfassen");
  await seite.locator(".qd-zeile[role=option]").nth(2).click();
  await seite.keyboard.press("Enter");
  await offen("mail");
  assert.deepEqual(
    geoeffnet.map((name) => name.split("-")[0]),
    ["verfassen", "mail"],
  );
});
