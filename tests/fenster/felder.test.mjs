// A field holds what was typed into it, whichever way somebody got there.
import assert from "node:assert/strict";
import { before } from "node:test";
import { bis, starteFenster, test } from "./fenster.mjs";

let p, seite, formular;
const feld = (name) => formular.getByLabel(name, { exact: true });
const knopf = (name) => seite.getByRole("button", { name, exact: true });
const tippe = (text) => seite.keyboard.type(text);
const druecke = (taste) => seite.keyboard.press(taste);
/** What the window says at a field that keeps its form from being saved. */
const klage = (wo) => wo.evaluate((e) => e === document.activeElement && e.validationMessage);

before(async () => {
  p = await starteFenster();
  seite = p.seite;
  formular = seite.getByRole("dialog", { name: "Neuer Termin" });
  await seite
    .getByRole("navigation", { name: "Ansichten" })
    .getByRole("button", { name: "Kalender" })
    .click();
  await seite.locator("[data-termin]").first().waitFor();
  await druecke("Control+n");
  await formular.waitFor();
  await tippe("Abnahme");
});

test("what is typed after a click replaces the time, the date and the number", async () => {
  await feld("Beginn, Tag").click();
  await tippe("3.2.2031");
  await feld("Beginn, Uhrzeit").click();
  await tippe("930");
  await feld("Ende, Uhrzeit").click();
  await tippe("11 Uhr 15");
  await druecke("Tab");
  await feld("Beginn, Tag").hatWert(/3\. Feb/);
  await feld("Beginn, Uhrzeit").hatWert("09:30");
  await feld("Ende, Uhrzeit").hatWert("11:15");
  await feld("Wiederholung").click();
  await druecke("ArrowDown");
  await druecke("ArrowDown");
  await druecke("Enter");
  await formular.getByRole("spinbutton").click();
  await tippe("2");
  await formular.getByText("Jede 2. Woche").waitFor();
});

test("Tab leads from field to field as they are filled in, and an end that was entered stays", async () => {
  await feld("Beginn, Tag").click();
  await tippe("4.2.2031");
  await druecke("Tab");
  await tippe("8");
  await druecke("Tab");
  await feld("Beginn, Tag").hatWert(/4\. Feb/);
  await feld("Beginn, Uhrzeit").hatWert("08:00");
  await feld("Ende, Tag").hatWert(/4\. Feb/);
  await feld("Ende, Uhrzeit").hatWert("11:15");
  await druecke("Tab");
  await druecke("Tab");
  await tippe("Kai 4");
  await feld("Ort").hatWert("Kai 4");
  await druecke("Tab");
  await tippe("x");
  await feld("Teilnehmer").hatWert("x");
  await druecke("BackSpace");
  // Before the beginning it is no end, and nobody is invited to it.
  await feld("Beginn, Uhrzeit").click();
  await tippe("12");
  await knopf("Speichern").click();
  await formular.getByText("Der Termin endet vor seinem Beginn.").waitFor();
  await feld("Beginn, Uhrzeit").click();
  await tippe("8");
  await druecke("Tab");
});

test("arrows go through the open list of times, and Enter takes one without saving", async () => {
  await feld("Beginn, Uhrzeit").click();
  await druecke("ArrowDown");
  await druecke("ArrowDown");
  await druecke("ArrowUp");
  await druecke("Enter");
  await seite.locator(".qd-zeitliste").waitFor({ state: "detached" });
  await feld("Beginn, Uhrzeit").hatWert("08:30");
});

test("what can't be read is named at its field, and nothing is saved", async () => {
  const zahl = formular.getByRole("spinbutton");
  for (const [wo, unklares, klares, was] of [
    [feld("Beginn, Uhrzeit"), "25 Uhr", "9:45", /Uhrzeit/],
    [feld("Ende, Tag"), "irgendwann", "6.2.2031", /Datum/],
    [zahl, "0", "3", /1 bis 99/],
  ]) {
    await wo.click();
    await tippe(unklares);
    await knopf("Speichern").click();
    await bis(async () => was.test(await klage(wo)), `${was} is named`);
    await druecke("Control+a");
    await tippe(klares);
  }
  await knopf("Speichern").click();
  await formular.waitFor({ state: "detached" });
  const tag = new Date("2031-02-04").getTime();
  const termin = await bis(async () =>
    (await p.rufe("termine", { vonMs: tag, bisMs: tag + 86_400_000 })).find((t) => t.titel === "Abnahme"),
  );
  assert.equal(new Date(termin.beginnMs).toISOString(), "2031-02-04T08:45:00.000Z");
});

test("Control+Enter saves from a selection list, too, and leaves none open", async () => {
  await druecke("Control+n");
  await formular.waitFor();
  await tippe("Nachtermin");
  await feld("Titel").hatWert("Nachtermin"); // the list would take what is still on its way
  await feld("Wiederholung").evaluate((e) => e.focus());
  await druecke("Control+Enter");
  await formular.waitFor({ state: "detached" });
  await druecke("Control+n"); // an open list would keep the key
  await formular.waitFor();
  await druecke("Escape");
  await formular.waitFor({ state: "detached" });
});

test("Esc closes the suggestions and takes back a date, but doesn't leave the form", async () => {
  await druecke("Control+n");
  await formular.waitFor();
  await tippe("Begehung");
  await feld("Teilnehmer").click();
  await tippe("ber");
  const vorschlag = formular.locator("[role=option]").first(); // selection lists have others
  await vorschlag.waitFor();
  await druecke("Escape");
  await vorschlag.waitFor({ state: "detached" });
  const tag = await feld("Beginn, Tag").inputValue();
  await feld("Beginn, Tag").click();
  await tippe("irgendwann");
  await druecke("Escape");
  await feld("Beginn, Tag").hatWert(tag);
  await druecke("ArrowDown");
  const monat = seite.getByRole("dialog", { name: "Beginn, Tag wählen" });
  await monat.waitFor();
  await druecke("Escape");
  await monat.waitFor({ state: "detached" });
  assert.equal(await knopf("Weiter bearbeiten").count(), 0);
  await druecke("Escape");
  await knopf("Verwerfen").click();
  await formular.waitFor({ state: "detached" });
});

test("Enter among the guests takes a name or does nothing, and after Esc it answers nothing", async () => {
  const gesendet = async () => (await p.steuere("sent")).filter((m) => m.subject.includes("Halbfertig"));
  await druecke("Control+n");
  await formular.waitFor();
  await tippe("Halbfertig");
  await feld("Teilnehmer").click();
  await tippe("eva@fremd.example");
  await seite.keyboard.press("Enter");
  await formular.locator(".qd-person").waitFor();
  await new Promise((weiter) => setTimeout(weiter, 600)); // the second one is no slip
  await druecke("Enter");
  await feld("Ort").click();
  await tippe("Halle 3");
  await druecke("Enter");
  await druecke("Escape");
  await seite.getByRole("dialog", { name: "Termin speichern?" }).waitFor();
  await bis(() => seite.getByRole("heading", { name: "Termin speichern?" }).hatFokus());
  await new Promise((weiter) => setTimeout(weiter, 600)); // nor is this one the rest of the one before
  await druecke("Enter");
  await new Promise((weiter) => setTimeout(weiter, 600));
  assert.equal(await knopf("Weiter bearbeiten").count(), 1); // it answers nothing
  await druecke("Tab");
  await druecke("Enter");
  await knopf("Weiter bearbeiten").waitFor({ state: "detached" });
  await feld("Ort").hatWert("Halle 3");
  assert.deepEqual(await gesendet(), []);
  // Between the fields the keys are the form's, too.
  await formular.getByText("Neuer Termin").click();
  await druecke("Control+s");
  const frage = seite.getByRole("dialog", { name: "Termin speichern?" });
  await frage.waitFor(); // others would get mail by that
  assert.deepEqual(await gesendet(), []);
  await frage.getByRole("button", { name: "Speichern und einladen" }).click();
  await formular.waitFor({ state: "detached" });
  await bis(async () => (await gesendet()).length === 1);
});

test("a click counts, whatever the field that it leaves does to the form", async () => {
  await druecke("Control+n");
  await formular.waitFor();
  await feld("Wiederholung").click();
  await druecke("ArrowDown");
  await druecke("ArrowDown");
  await druecke("Enter");
  const tag = formular.getByRole("button", { name: "Sonntag" });
  await tag.waitFor();
  const oben = () => tag.evaluate((e) => e.getBoundingClientRect().top);
  await feld("Teilnehmer").click();
  await tippe("eva.lorenz@fremd.example");
  await druecke("Enter");
  await formular.locator(".qd-person").waitFor();
  // With its frame it needs a line of its own.
  const lang = `${"b".repeat(28)}@fremd.example`;
  await tippe(lang);
  await feld("Teilnehmer").hatWert(lang);
  const vorher = await oben();
  await tag.click();
  await bis(async () => tag.evaluate((e) => e.ariaPressed === "true"));
  assert.notEqual(await oben(), vorher);
  await druecke("Escape");
  await knopf("Verwerfen").click();
  await formular.waitFor({ state: "detached" });
});

test("Esc in a filled form asks, and the question waits for its answer", async () => {
  const ansicht = (name) =>
    seite.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name });
  await ansicht("Kontakte").click();
  await knopf("Neuer Kontakt").click();
  const name = seite.getByRole("form", { name: "Neuer Kontakt" }).getByLabel("Name", { exact: true });
  await name.click();
  await tippe("Greta Halb");
  await druecke("Escape");
  await knopf("Weiter bearbeiten").click();
  await name.hatWert("Greta Halb");
  await druecke("Escape");
  await knopf("Verwerfen").click();
  await name.waitFor({ state: "detached" });
});

test("absence replies don't end on a day that nobody entered", async () => {
  const konto = p.gegenstellen.address;
  await seite
    .getByRole("navigation", { name: "Ansichten" })
    .getByRole("button", { name: "Einstellungen" })
    .click();
  await seite
    .getByRole("navigation", { name: "Einstellungen" })
    .getByRole("button", { name: "Abwesenheit" })
    .click();
  const blatt = seite.locator("form").first(); // each mailbox has its own
  await blatt.getByLabel("Automatische Antwort").click();
  await druecke("End");
  await druecke("Enter");
  const letzter = blatt.getByLabel("Bis", { exact: true });
  const speichern = blatt.getByRole("button", { name: "Speichern" });
  await letzter.click();
  await tippe("mrogen");
  await speichern.click();
  await bis(async () => /Datum/.test(await klage(letzter)));
  assert.equal((await p.rufe("abwesenheit", { konto })).stand, "aus");
  await druecke("Control+a");
  await tippe("24.12.2020");
  // What the program refuses leaves the keys where they were.
  await speichern.click();
  await blatt.getByText("in richtiger Reihenfolge").waitFor();
  assert.ok(await speichern.hatFokus());
  await letzter.click();
  await druecke("Control+a");
  await tippe("24.12.2031");
  await druecke("Tab");
  await tippe("24:00"); // the end of that day
  await speichern.click();
  const neu = await bis(async () => {
    const jetzt = await p.rufe("abwesenheit", { konto });
    return jetzt.stand === "geplant" && jetzt;
  });
  assert.equal(new Date(neu.bisMs).toISOString(), "2031-12-24T23:00:00.000Z");

  // Switched off, and left without saving: it would go on answering.
  await blatt.getByLabel("Automatische Antwort").evaluate((e) => e.focus());
  await druecke("Home");
  await druecke("Control+1");
  await seite.getByRole("dialog", { name: "Abwesenheit speichern?" }).waitFor();
  await knopf("Speichern").click();
  await bis(async () => (await p.rufe("abwesenheit", { konto })).stand === "aus");
});
