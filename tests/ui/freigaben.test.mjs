// Mailboxes that others share with the user come by themselves, and go when the right to them is withdrawn.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { bis, halteAuf, starteProgramm } from "./programm.mjs";

const TEAM = "vertrieb@";
let p, seite;

before(async () => {
  // The program asks every hour which mailboxes there are.
  p = await starteProgramm({ nachrichten: 20, kontakte: 10, schneller: 3000 });
  await p.verbinde();
  seite = await p.oeffnePosteingang();
});
after(async () => {
  assert.deepEqual(p.klagen, []);
  await p.beende();
});

/** A shared mailbox is there once more, and goes when the user removes it. */
const verbinde = async () => {
  const { address: user } = p.gegenstellen;
  const mailbox = user.replace(/^[^@]+@/, TEAM);
  await p.steuere("grant", { user, mailbox });
  return p.rufe("geteiltes_postfach", { adresse: mailbox, hauptkonto: user });
};
// The program asks for them every second here instead of every hour. If it did so in this moment, the mailbox would
// come back, so it isn't offered any more.
const entferne = async (mailbox) => {
  await p.steuere("revoke", { user: p.gegenstellen.address, mailbox });
  await p.rufe("konto_entfernen", { adresse: mailbox });
};

test("the window shows the mailboxes that there are", async () => {
  const { address: user } = p.gegenstellen;
  const mailbox = (await p.rufe("konten")).map((k) => k.adresse).find((a) => a.startsWith(TEAM));
  const baum = seite.getByRole("tree", { name: `Ordner von ${mailbox}` });
  const ordner = baum.getByRole("treeitem").first();
  await ordner.waitFor();

  const nachrichten = (await p.rufe("konten")).map((k) => k.nachrichten);
  assert.ok(nachrichten.length > 1 && nachrichten.every(Boolean));
  await seite.keyboard.press("Control+,");
  await seite.getByRole("button", { name: "Über" }).click();
  const summe = nachrichten.reduce((a, b) => a + b);
  await seite.locator("dt", { hasText: "Nachrichten" }).locator("+ dd").getByText(`${summe}`).waitFor();
  await seite.keyboard.press("Control+1");

  await p.steuere("revoke", { user, mailbox });
  await seite.getByText(`Der Zugriff auf ${mailbox} wurde entzogen`).waitFor();
  await baum.waitFor({ state: "detached" });

  await p.steuere("grant", { user, mailbox });
  await seite.getByText(`Freigegebenes Postfach ${mailbox} automatisch verbunden.`).waitFor();
  await ordner.waitFor();
});

test("a letter begun in a mailbox that is gone can be sent from another", async () => {
  const { address: user } = p.gegenstellen;
  const fort = (await p.rufe("konten")).map((k) => k.adresse).find((a) => a !== user);
  const schreibe = async (betreff) => {
    await seite.dispatchEvent("body", "pointerdown"); // no window takes the keyboard from another here
    const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
    await brief.getByLabel("Von", { exact: true }).selectOption(fort);
    await brief.getByLabel("An", { exact: true }).fill("jonas.weidner@fremd.example");
    await brief.getByLabel("Betreff").fill(betreff);
    await p.behalten(betreff);
    return brief;
  };
  const offener = await schreibe("Noch offen");
  await (await schreibe("Schon zu")).close({ runBeforeUnload: true });
  await entferne(fort);

  const senden = (brief) => brief.getByRole("button", { name: "Senden", exact: true }).click();
  await senden(offener); // is refused, and then there is a choice
  const wieder = await p.neuesFenster(() => seite.getByRole("button", { name: "Weiterschreiben" }).click());
  for (const brief of [offener, wieder]) {
    await brief.getByLabel("Von", { exact: true }).selectOption(user);
    await senden(brief);
  }
  await bis(async () => {
    const da = (await p.steuere("sent")).map((m) => m.subject);
    return da.includes("Noch offen") && da.includes("Schon zu");
  });
});

test("nobody is invited from another mailbox than the one that was chosen", async () => {
  const { address: user } = p.gegenstellen;
  const fort = await verbinde();
  await seite.keyboard.press("Control+2");
  await seite.getByRole("button", { name: "Neuer Termin" }).click();
  await seite.getByLabel("Titel", { exact: true }).fill("Messestand");
  const kalender = seite.getByRole("combobox", { name: "Kalender" });
  await kalender.selectOption(fort);
  await seite.getByLabel("Teilnehmer").fill("jonas.weidner@fremd.example");
  await entferne(fort);
  await kalender.waitFor({ state: "detached" }); // there is but one left

  const einladen = seite.getByRole("button", { name: "Speichern und einladen" });
  const eingeladen = async () => (await p.steuere("sent")).filter((m) => m.subject === "Messestand");
  await einladen.click();
  await seite.getByText(`${fort} ist hier nicht mehr verbunden`).waitFor();
  assert.deepEqual(await eingeladen(), []);
  await seite.getByRole("button", { name: "Bearbeiten" }).click();
  await einladen.click();
  await bis(async () => (await eingeladen()).length);
  assert.equal((await eingeladen())[0].from, user);
  await seite.keyboard.press("Control+1");
});

test("a task that was typed in one's own list isn't filed where others read", async () => {
  const { address: user } = p.gegenstellen;
  const team = await verbinde();
  const liste = (konto) =>
    seite
      .locator("section", { has: seite.locator(`h2[title="${konto}"]`) })
      .getByRole("treeitem")
      .first();
  const zeile = seite.getByLabel("Neue Aufgabe", { exact: true });
  const titel = async (konto) => (await p.rufe("aufgaben", { nurOffene: true, konto })).map((a) => a.titel);
  await seite.keyboard.press("Control+4");
  await liste(user).click();
  await zeile.fill("Geschenk besorgen");
  await liste(team).click();
  await seite.getByText(`Postfach ${user}`).waitFor();
  await seite.keyboard.press("Control+n"); // has done with that one
  await bis(async () => (await titel(user)).includes("Geschenk besorgen"));
  assert.ok(!(await titel(team)).includes("Geschenk besorgen"));
  await zeile.fill("Muster verschicken");
  await seite.keyboard.press("Enter");
  await bis(async () => (await titel(team)).includes("Muster verschicken"));
  await entferne(team);
  await seite.keyboard.press("Control+1");
});

test("a letter that was saved in a mailbox that is gone isn't taken for saved", async () => {
  const fort = await verbinde();
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("Von", { exact: true }).selectOption(fort);
  await brief.getByLabel("Betreff").fill("Nur dort gespeichert");
  await brief.getByRole("button", { name: "Entwurf speichern" }).click();
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await entferne(fort);
  await brief.getByRole("button", { name: "Entwurf speichern" }).click();
  await brief.getByText("ist hier kein Postfach").waitFor();
  await brief.close({ runBeforeUnload: true });
  await seite.getByText("Nicht gesendeter Entwurf: Nur dort gespeichert").waitFor();
});

test("a note that is being written outlives its mailbox", async () => {
  await seite.keyboard.press("Control+5");
  await seite.locator("[data-gruppe=notizen] .qd-rahmen-liste").waitFor();
  const weiter = await halteAuf(seite, "notiz_merken");
  await seite.keyboard.press("Control+n");
  await seite.getByLabel("Titel", { exact: true }).fill("Heimatlos");
  await p.behalten("Heimatlos");
  await p.rufe("konto_entfernen", { adresse: p.gegenstellen.address });
  await weiter(); // is refused, and tried again by itself a minute later
  const nochmal = seite.getByRole("button", { name: "Noch einmal versuchen" });
  await bis(async () => {
    if ((await p.rufe("notizen", { konto: "" })).some((n) => n.titel === "Heimatlos")) return true;
    if (await nochmal.count())
      await nochmal
        .first()
        .click({ timeout: 2000 })
        .catch(() => undefined);
    return false;
  });
  await seite.locator(".qd-rahmen-liste").getByText("Heimatlos").first().waitFor();
});
