// The settings page of the spam filter: connecting it, and what becomes of the mail it holds back.
import assert from "node:assert/strict";
import { after, afterEach, before, test } from "node:test";
import { bis, starteProgramm } from "./programm.mjs";

let p, seite;

before(async () => {
  p = await starteProgramm();
  await p.verbinde();
  seite = await p.oeffnePosteingang();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const knopf = (name) => seite.getByRole("button", { name, exact: true });
const gemerkt = () => seite.waitForFunction(() => localStorage.getItem("qd.spamfilter"));
const gehalten = (betreff) => seite.locator(".qd-quarantaene > li", { hasText: betreff });

test("the user connects the filter in the browser", async () => {
  await seite.keyboard.press("Control+,");
  await knopf("Spamfilter").click();
  await seite.getByLabel("Serveradresse").fill("http://filter.example");
  await knopf("Im Browser anmelden").click();
  await seite.getByText("Bitte die HTTPS-Serveradresse").waitFor();
  await seite.getByLabel("Serveradresse").fill(p.gegenstellen.relay.replace("https://", ""));
  await p.ereignisse();
  await knopf("Im Browser anmelden").click();
  await seite.getByText("Bitte bestätige die Anmeldung im Browser.").waitFor();
  // Nobody has to stay on the page for it.
  await seite.keyboard.press("Control+1");
  await p.imBrowser();
  await gemerkt();
  await seite.keyboard.press("Control+,");
  await knopf("Spamfilter").click();
  await seite.getByText("bestätigt bis").waitFor();
  await bis(async () => (await seite.locator(".qd-quarantaene li").count()) === 50);
});

test("held mail is acted on only after a yes", async () => {
  const rechnung = gehalten("Rechnung 2291 mit Makros (2)");
  await rechnung.getByRole("button", { name: "Freigeben" }).click();
  await seite.getByRole("dialog").getByText("rechnung@kraus-lager.example").waitFor();
  await seite.getByRole("dialog").getByRole("button", { name: "Abbrechen" }).click();
  assert.equal(await rechnung.count(), 1);

  await rechnung.getByRole("button", { name: "Weitere Möglichkeiten" }).click();
  await seite.getByRole("menuitem", { name: "Als Spam melden" }).click();
  await seite.getByRole("dialog").getByRole("button", { name: "Als Spam melden" }).click();
  await seite.getByText("Gemeldet und gelöscht.").waitFor();
  await rechnung.waitFor({ state: "detached" });
});

test("mail in the inbox can be reported while the filter is connected", async () => {
  const post = seite.locator(".qd-zeile[role=option]").first();
  const melden = seite.getByRole("menuitem", { name: "Als Spam melden" });
  // A page without its memory finds the connection by itself.
  await seite.evaluate(() => localStorage.removeItem("qd.spamfilter"));
  await seite.reload();
  await gemerkt();
  await seite.keyboard.press("Control+1");
  await post.click({ button: "right" });
  await melden.click();
  const frage = seite.getByRole("dialog", { name: "Als Spam melden?" });
  await frage.getByText(/@/).waitFor();
  await seite.keyboard.press("Enter"); // it was meant for the menu, and answers nothing
  assert.ok(await frage.isVisible());
  await seite.keyboard.press("Escape");
  await frage.waitFor({ state: "detached" });
  await post.click({ button: "right" });
  await melden.click();
  await frage.getByRole("button", { name: "Als Spam melden" }).click();
  await seite.getByText("Als Spam gemeldet.").waitFor();

  await seite.keyboard.press("Control+,");
  await knopf("Spamfilter").click();
  await knopf("Trennen").click();
  await seite.getByRole("dialog").getByRole("button", { name: "Trennen" }).click();
  await seite.getByLabel("Serveradresse").waitFor();
  await seite.keyboard.press("Control+1");
  await post.click({ button: "right" });
  await seite.getByRole("menuitem", { name: /^Antworten/ }).waitFor();
  assert.equal(await melden.count(), 0);
});
