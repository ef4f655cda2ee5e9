// The first minutes with the program, by keyboard alone.
import assert from "node:assert/strict";
import { test } from "node:test";
import { bis, halteAuf, starteProgramm } from "./programm.mjs";

test("what is typed before there is an account is kept, from its first letter on", async (t) => {
  const p = await starteProgramm({ nachrichten: 20 });
  t.after(() => p.beende());
  const seite = await p.oeffneHauptfenster();
  await seite.getByRole("heading", { name: "Postfach verbinden" }).waitFor();
  // The other views are fetched in the background; none has been shown yet.
  await seite.waitForFunction(() => {
    const da = performance.getEntriesByType("resource").map((e) => e.name);
    return ["aufgaben", "notizen", "kalender"].every((name) => da.some((d) => d.includes(`/${name}-`)));
  });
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
  await seite.locator(":focus:not([role=separator])").waitFor(); // the line between panes is there first
  const mit = async (cmd, titel, args) =>
    (await p.rufe(cmd, { ...args, konto: address })).filter((e) => e.titel === titel).length;
  await bis(async () => (await mit("aufgaben", "Früh begonnen", { nurOffene: true })) === 1);
  await bis(async () => (await mit("notizen", "Früh notiert")) === 1);

  await drueckt("Control+2", "Control+n");
  await seite.keyboard.type("Termin zum Tag");
  assert.equal(await seite.getByLabel("Titel").inputValue(), "Termin zum Tag");

  // The next start, on a slow machine: a search is typed before the folders are there.
  await seite.close();
  await p.kontext.addInitScript(() => location.host && localStorage.clear());
  const ordnerKommen = await halteAuf(p.kontext, "folders");
  const neu = await p.oeffneHauptfenster();
  const suche = neu.getByPlaceholder("Nachrichten suchen");
  await suche.pressSequentially("Rechnung");
  await ordnerKommen();
  await neu
    .getByRole("treeitem", { name: /^Posteingang/ })
    .first()
    .waitFor();
  await neu.getByRole("listbox", { name: "Treffer" }).waitFor();
  assert.equal(await suche.inputValue(), "Rechnung");
  assert.deepEqual(p.klagen, []);
});

test("a mailbox that comes back has its calendar and contacts at once", async (t) => {
  const p = await starteProgramm({ nachrichten: 20, kontakte: 12 });
  t.after(() => p.beende());
  const { ews, address, password } = p.gegenstellen;
  const seite = await p.oeffneHauptfenster();
  const verbinde = async () => {
    await seite.getByText("Server der eigenen Firma").click();
    await seite.getByLabel("E-Mail-Adresse").fill(address);
    await seite.getByLabel("Server", { exact: true }).fill(ews);
    await seite.getByLabel("Benutzer").fill(address);
    await seite.getByLabel("Kennwort").fill(password);
    await seite.keyboard.press("Enter");
  };
  const kontakte = seite
    .getByRole("navigation", { name: "Ansichten" })
    .getByRole("button", { name: /^Kontakte: \d/ });
  await verbinde();
  await kontakte.waitFor();

  await seite.keyboard.press("Control+,");
  await seite
    .getByRole("navigation", { name: "Einstellungen" })
    .getByRole("button", { name: "Konten" })
    .click();
  await seite
    .getByRole("button", { name: /^Entfernen/ })
    .first()
    .click();
  await seite.getByRole("button", { name: "Postfach entfernen" }).click();
  await kontakte.waitFor({ state: "detached" });
  await seite.keyboard.press("Control+1");
  await verbinde();
  await kontakte.waitFor();
  await bis(async () => (await p.rufe("bestand", { konto: address })).termine > 0);
  assert.deepEqual(p.klagen, []);
});
