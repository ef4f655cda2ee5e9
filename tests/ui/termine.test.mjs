// Invitations, contacts and reminders in the pages, with both kinds of mailboxes.
import assert from "node:assert/strict";
import { test } from "node:test";
import { anmelden, bis, starteProgramm } from "./programm.mjs";

for (const [art, verbinde] of Object.entries(anmelden))
  test(`${art}: answering an invitation, noting its sender, setting the reminder`, async (t) => {
    const p = await starteProgramm({ erinnert: true });
    t.after(() => p.beende());
    await verbinde(p);
    await p.rufe("sync_now");
    const seite = await p.oeffneHauptfenster();

    const zeile = seite.locator(".qd-zeile", { hasText: "Kostenrunde Verladebrücke" });
    await zeile.first().click();
    const einladung = seite.getByRole("region", { name: "Einladung" });
    await einladung.getByPlaceholder("Kommentar an den Organisator").fill("Komme später");
    await einladung.getByRole("button", { name: "Vorbehalt" }).click();
    await einladung.getByText("unter Vorbehalt zugesagt").waitFor();
    const imKalender = (zusage) =>
      bis(async () => {
        const monat = {
          vonMs: Date.now(),
          bisMs: Date.now() + 30 * 86_400_000,
          konto: p.gegenstellen.address,
        };
        const termine = (await p.rufe("termine", monat)).filter((t) => /^Kostenrunde/.test(t.titel));
        return termine.length === 1 && termine[0].zusage === zusage;
      }, `the calendar says ${zusage}`);
    await imKalender("vorbehalt");
    // It lies in the bin now, and still here to change one's mind.
    await zeile.waitFor({ state: "detached" });
    await einladung.getByRole("button", { name: "Zusagen" }).click();
    await imKalender("zugesagt");
    await einladung.getByText("zugesagt", { exact: false }).first().waitFor();
    const antworten = await bis(async () => {
      const da = (await p.steuere("sent")).filter((m) => /Kostenrunde/.test(m.subject));
      return da.length === 2 && da;
    });
    assert.deepEqual(
      antworten.map((m) => m.recipients),
      Array(2).fill(["bernd.jaeger@nordlicht.example"]),
    );

    await p.steuere("deliver", {
      to: p.gegenstellen.address,
      from: "eva@fremd.example",
      name: "Eva Lang",
      subject: "Neue Anschrift",
      text: "Hallo.",
    });
    await seite.getByRole("button", { name: "Abgleichen" }).click();
    await seite.locator(".qd-zeile", { hasText: "Neue Anschrift" }).first().click();
    await seite
      .locator(".qd-nachrichtkopf")
      .getByRole("button", { name: /Eva Lang/ })
      .first()
      .click();
    await seite.getByRole("button", { name: "Als Kontakt anlegen" }).click();
    await seite.getByText("Im Adressbuch angelegt.").waitFor();
    await seite.getByRole("button", { name: "Als Kontakt anlegen" }).waitFor({ state: "detached" });
    await p.rufe("sync_zubehoer");
    assert.equal((await p.rufe("kontakte_suchen", { suche: "Eva Lang" })).length, 1);
    await seite.keyboard.press("Escape");

    await seite.getByRole("button", { name: "Einstellungen" }).click();
    await seite.getByText("Ansicht", { exact: true }).click();
    const vorlauf = seite.getByRole("combobox", { name: p.gegenstellen.address });
    await seite.waitForFunction(() => document.querySelector("select:disabled") === null);
    await bis(async () => (await vorlauf.inputValue()) === "15");
    const gesetzt = seite.waitForResponse(/erinnerung_einstellen/);
    await vorlauf.selectOption("30 Minuten vorher");
    await gesetzt;
    assert.equal(await p.rufe("erinnerung_vorlauf"), 30);

    assert.deepEqual(p.klagen, []);
  });
