// The first minutes with the program, by keyboard alone.
import assert from "node:assert/strict";
import { test } from "node:test";
import { starteProgramm } from "./programm.mjs";

test("what is typed before there is an account is kept, from its first letter on", async (t) => {
  const p = await starteProgramm({ nachrichten: 20 });
  t.after(() => p.beende());
  const seite = await p.oeffneHauptfenster();
  await seite.getByRole("heading", { name: "Postfach verbinden" }).waitFor();
  // The other views are fetched in the background; none has been shown yet.
  await seite.waitForTimeout(2_000);
  const drueckt = async (...tasten) => {
    for (const taste of tasten) await seite.keyboard.press(taste);
  };

  await drueckt("Control+4", "Control+n");
  await seite.keyboard.type("Früh begonnen");
  await drueckt("Enter");
  await seite.getByRole("option", { name: /Früh begonnen/ }).waitFor();
  await drueckt("Control+5", "Control+n");
  await seite.keyboard.type("Früh notiert");
  await seite.getByRole("status").getByText("Geändert").waitFor();
  await drueckt("Control+3", "Control+n");
  await seite.getByText("Dafür braucht es ein verbundenes Postfach").waitFor();

  await drueckt("Control+1");
  await seite.getByText("Server der eigenen Firma").click();
  const { ews, address, password } = p.gegenstellen;
  await seite.getByLabel("E-Mail-Adresse").fill(address);
  await seite.getByLabel("Server", { exact: true }).fill(ews);
  await seite.getByLabel("Benutzer").fill(address);
  await seite.getByLabel("Kennwort").fill(password);
  await drueckt("Enter");
  await seite.getByRole("listbox", { name: /Posteingang/ }).waitFor();
  const mit = async (cmd, titel, args) =>
    (await p.rufe(cmd, { ...args, konto: address })).filter((e) => e.titel === titel).length;
  assert.equal(await mit("aufgaben", "Früh begonnen", { nurOffene: true }), 1);
  assert.equal(await mit("notizen", "Früh notiert"), 1);

  await drueckt("Control+2", "Control+n");
  await seite.keyboard.type("Termin zum Tag");
  assert.equal(await seite.getByLabel("Titel").inputValue(), "Termin zum Tag");
  assert.deepEqual(p.klagen, []);
});
