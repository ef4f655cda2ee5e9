// What another device has deleted meanwhile: whoever is just changing it here loses no word of it.
import assert from "node:assert/strict";
import { test } from "node:test";
import { anmelden, bis, starteProgramm } from "./programm.mjs";

/** The program with its window, and another device of the same user. */
async function beide(t, verbinde) {
  const p = await starteProgramm({ nachrichten: 5, kontakte: 5 });
  const telefon = await starteProgramm({ neben: p });
  t.after(() => telefon.beende().finally(() => p.beende()));
  await verbinde(p);
  await verbinde(telefon);
  const seite = await p.oeffneHauptfenster();
  const knopf = (name) => seite.getByRole("button", { name, exact: true });
  const ansicht = (name) =>
    seite.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name }).click();
  return { p, telefon, konto: p.gegenstellen.address, seite, knopf, ansicht };
}

for (const [art, verbinde] of Object.entries(anmelden))
  test(`${art}: what is deleted elsewhere while it is being edited can be saved as new`, async (t) => {
    const { p, telefon, konto, seite, knopf, ansicht } = await beide(t, verbinde);

    await ansicht("Kalender");
    const woche = { vonMs: Date.now() - 7 * 86_400_000, bisMs: Date.now() + 7 * 86_400_000, konto };
    const block = seite.locator("[data-termin]:not([aria-label*=Serientermin]):not([aria-label*=ganztägig])");
    const titel = (await block.first().locator("strong").innerText()).replaceAll("\u00ad", "");
    await block.first().click();
    await knopf("Bearbeiten").click();
    await seite.getByLabel("Ort", { exact: true }).fill("Halle 7");
    const [termin] = (await telefon.rufe("termine", woche)).filter((x) => x.titel === titel);
    await telefon.rufe("termin_entfernen", { id: termin.id, konto });
    await knopf("Speichern").click();
    await knopf("Neu anlegen").click();
    await seite.getByRole("dialog", { name: "Neuer Termin" }).waitFor();
    await knopf("Speichern").click();
    await bis(async () => {
      await telefon.holeZubehoer();
      return (await telefon.rufe("termine", woche)).some((x) => x.titel === titel && x.ort === "Halle 7");
    });

    // The old one isn't shown beside it until the next sync.
    const alle = async (was, ...mehr) =>
      (await p.rufe(was, Object.assign({ konto }, ...mehr))).map((x) => x.id);
    await bis(async () => !(await alle("termine", woche)).includes(termin.id));

    await ansicht("Kontakte");
    const [kontakt] = await telefon.rufe("kontakte", { konto });
    await seite.getByRole("option", { name: kontakt.name }).click();
    await knopf("Bearbeiten").click();
    await seite.getByLabel("Firma").fill("Neue Werft");
    await telefon.rufe("kontakt_entfernen", { id: kontakt.id, konto });
    await knopf("Speichern").click();
    await seite.getByText("legt ihn neu an").waitFor();
    await knopf("Speichern").click();
    await bis(async () => (await p.rufe("kontakte", { konto })).some((k) => k.firma === "Neue Werft"));
    await bis(async () => !(await alle("kontakte")).includes(kontakt.id));

    await ansicht("Aufgaben");
    const [aufgabe] = await telefon.rufe("aufgaben", { nurOffene: true, konto });
    await seite.getByRole("option", { name: aufgabe.titel }).click();
    await seite.getByLabel("Titel", { exact: true }).fill("Bis Freitag, sagt Eva");
    await telefon.rufe("aufgabe_loeschen", { id: aufgabe.id, konto });
    await seite.keyboard.press("Enter");
    await knopf("Neu anlegen").click();
    await bis(async () =>
      (await p.rufe("aufgaben", { nurOffene: true, konto })).some((a) => /sagt Eva/.test(a.titel)),
    );
    await bis(async () => !(await alle("aufgaben", { nurOffene: true })).includes(aufgabe.id));
    assert.deepEqual(p.klagen, []);
  });

test("a date whose series has begun later meanwhile is opened as it is now, with what was typed", async (t) => {
  const { p, telefon, konto, seite, knopf, ansicht } = await beide(t, anmelden.Exchange);
  const um20 = (tag) => {
    const d = new Date();
    d.setDate(d.getDate() - ((d.getDay() + 6) % 7) + 7 + tag); // from next Monday on
    return d.setHours(20, 0, 0, 0);
  };
  const zeiten = (tag) => ({ beginnMs: um20(tag), endeMs: um20(tag) + 3_600_000, ganztaegig: false });
  const runde = { titel: "Ruderrunde", konto };
  const id = await p.rufe("termin_speichern", { ...runde, ...zeiten(0), serie: "FREQ=DAILY;COUNT=9" });
  await p.rufe("sync_zubehoer", { konto });
  await ansicht("Kalender");
  if (new Date().getDay() % 6) await seite.getByTitle("Weiter (Bild ab)").click();
  await seite.locator("[data-termin]", { hasText: "Ruderrunde" }).nth(2).focus();
  await seite.keyboard.press("F2");
  await knopf("Nur diesen Termin bearbeiten").click();
  await seite.getByLabel("Titel", { exact: true }).fill("Mit Eva");
  await telefon.rufe("termin_speichern", { id, ...runde, ...zeiten(1), vorher: { ...runde, ...zeiten(0) } });
  await knopf("Speichern").click();
  await seite.getByText("Die Serie hat sich inzwischen geändert").waitFor();
  await knopf("Bearbeiten").click();
  await seite.getByRole("dialog", { name: "Termin bearbeiten" }).waitFor();
  await knopf("Speichern").click();
  const eigene = async () => {
    await telefon.holeZubehoer();
    const alle = await telefon.rufe("termine", { vonMs: um20(0), bisMs: um20(14), konto });
    return alle.filter((x) => x.titel === "Mit Eva").map((x) => x.beginnMs);
  };
  // It had another day by then, as the form has said.
  await bis(async () => (await eigene()).length === 1);
  assert.deepEqual(p.klagen, []);
});

// Programs can't move anything on Microsoft 365: they copy it and delete the original, which is another entry then.
test("what is moved elsewhere while it is being edited stays one, and gets the change", async (t) => {
  const { p, telefon, konto, seite, knopf, ansicht } = await beide(t, anmelden.Exchange);
  const anderer = (faecher, { ordner }) => faecher.find((f) => f.id !== ordner && !f.standard).id;

  await ansicht("Kontakte");
  const buecher = await telefon.rufe("kontaktordner", { konto });
  const kontakt = (await telefon.rufe("kontakte", { konto })).find((k) => k.name);
  await seite.getByRole("option", { name: kontakt.name }).click();
  await knopf("Bearbeiten").click();
  await seite.getByLabel("Firma").fill("Neue Werft");
  await telefon.rufe("kontakt_verschieben", { id: kontakt.id, nach: anderer(buecher, kontakt), konto });
  await p.holeZubehoer();
  await knopf("Speichern").click();
  await seite.getByLabel("Firma").waitFor({ state: "detached" });
  const firmen = async () =>
    (await p.rufe("kontakte", { konto })).filter((k) => k.name === kontakt.name).map((k) => k.firma);
  assert.deepEqual(await firmen(), ["Neue Werft"]);

  await ansicht("Aufgaben");
  const listen = await telefon.rufe("aufgabenordner", { konto });
  const [aufgabe] = await telefon.rufe("aufgaben", { nurOffene: true, konto });
  await seite.getByRole("option", { name: aufgabe.titel }).click();
  await seite.getByLabel("Titel", { exact: true }).fill("Bis Freitag, sagt Eva");
  await telefon.rufe("aufgabe_ablegen", { id: aufgabe.id, ordner: anderer(listen, aufgabe), konto });
  await seite.keyboard.press("Enter");
  const titel = async () => (await p.rufe("aufgaben", { nurOffene: true, konto })).map((a) => a.titel);
  await bis(async () => (await titel()).includes("Bis Freitag, sagt Eva"));
  await bis(async () => !(await titel()).includes(aufgabe.titel));
  assert.deepEqual(p.klagen, []);
});

for (const [art, verbinde] of Object.entries(anmelden))
  test(`${art}: a task that goes elsewhere while its title is being written takes no other with it`, async (t) => {
    const { p, telefon, konto, seite, ansicht } = await beide(t, verbinde);
    const alle = () => p.rufe("aufgaben", { nurOffene: false, konto });
    const ordner = (await telefon.rufe("aufgabenordner", { konto })).find((o) => !o.standard).id;
    await ansicht("Aufgaben");
    for (const tat of ["aufgabe_ablegen", "aufgabe_loeschen"]) {
      const vorher = (await alle()).filter((a) => !a.erledigt);
      const diese = vorher.find((a) => a.ordner !== ordner);
      await seite.getByRole("option", { name: diese.titel }).click();
      const titel = seite.getByLabel("Titel", { exact: true });
      await titel.fill("Bis");
      await telefon.rufe(tat, { id: diese.id, ordner, konto });
      await seite.getByRole("button", { name: "Abgleichen" }).evaluate((knopf) => knopf.click());
      await seite
        .getByRole("option", { name: diese.titel })
        .and(seite.locator("[aria-selected=true]"))
        .waitFor({ state: "detached" });
      await seite.keyboard.type(" Freitag, sagt Eva");
      assert.equal(await titel.inputValue(), "Bis Freitag, sagt Eva");
      await seite.keyboard.press("Enter");
      const offen = (await alle()).filter((a) => !a.erledigt).map((a) => a.id);
      assert.deepEqual(
        vorher.filter((a) => a.id !== diese.id && !offen.includes(a.id)),
        [],
      );
    }
  });

for (const [art, verbinde] of Object.entries(anmelden))
  test(`${art}: what lies in a folder is seen where it can't be deleted, and nothing stays open of an emptied bin`, async (t) => {
    const { p, telefon, konto, seite, knopf, ansicht } = await beide(t, verbinde);
    const zeile = (name) => seite.getByRole("option", { name }).first();
    const ordner = (name) => seite.getByRole("treeitem", { name }).first();

    const { id } = await p.rufe("aufgabenordner_anlegen", { name: "Werft 7", konto });
    await telefon.holeZubehoer();
    await ansicht("Aufgaben");
    await ordner("Werft 7").click();
    await seite.getByText("Keine Aufgaben.").waitFor();
    await telefon.rufe("aufgabe_merken", {
      titel: "Kran bestellen",
      ordner: id,
      konto,
      erledigt: false,
      formular: "1",
    });
    await ordner("Werft 7").click({ button: "right" });
    await seite.getByRole("menuitem", { name: "Ordner löschen" }).click();
    // Unless the task has come by itself meanwhile.
    const ja = seite.getByRole("dialog").getByRole("button", { name: "Ordner löschen" });
    await seite.getByText("ist nicht leer").or(ja).first().waitFor();
    if (await ja.count()) await ja.click();
    await seite.getByText("ist nicht leer").first().waitFor();
    await zeile("Kran bestellen").waitFor();

    await ansicht("E-Mail");
    const offene = seite.locator(".qd-lesen:not([inert]) h1");
    await seite
      .getByRole("listbox", { name: /Posteingang/ })
      .getByRole("option")
      .first()
      .click();
    const betreff = await offene.innerText();
    await seite.keyboard.press("Delete");
    const papierkorb = (await p.rufe("folders", { konto })).find((o) => o.role === "trash");
    await ordner(papierkorb.name).click();
    await seite.getByRole("listbox", { name: papierkorb.name }).getByText(betreff).first().click();
    await offene.filter({ hasText: betreff }).waitFor();
    await ordner(papierkorb.name).click({ button: "right" });
    await seite.getByRole("menuitem", { name: "Leeren" }).click();
    await knopf("Endgültig löschen").click();
    await seite.getByText("Keine Nachricht gewählt.").waitFor();
    p.klagen.splice(0); // the refusal
  });
