// Hands are faster than windows: what is typed before one is there belongs to it, whole and in its order.
import assert from "node:assert/strict";
import { before } from "node:test";
import { bis, starteFenster, test } from "./fenster.mjs";

let p, seite;
const versandt = (betreff) =>
  bis(async () => (await p.steuere("sent")).find((m) => m.subject === betreff), betreff);
const zeile = (text) => seite.locator(".qd-zeile[role=option]", { hasText: text }).first();
const briefe = async () =>
  (await p.ereignisse()).filter((e) => e.art === "fenster_offen" && e.fenster.startsWith("verfassen"));

before(async () => {
  p = await starteFenster();
  seite = p.seite;
});

test("a letter that is typed without waiting for its window goes to one address, with all its words", async () => {
  for (let mal = 1; mal < 5; mal++) {
    const brief = await p.neuesFenster(async () => {
      await seite.keyboard.press("Control+n");
      // In one go: each call would bring this window to the front again.
      const worte = [`max.muster${mal}@kunde.example`, `Plan ${mal}`, "Hallo Max, der Plan kommt morgen."];
      await seite.keyboard.type(worte.join("\t"));
    });
    const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
    await bis(async () => /morgen\./.test(await text.innerText()), "the last word");
    await brief.keyboard.press("Control+Enter");
    const mail = await versandt(`Plan ${mal}`);
    assert.deepEqual(mail.recipients, [`max.muster${mal}@kunde.example`]);
    assert.match(mail.mime, /Hallo Max, der Plan kommt morgen\./);
  }
});

test("a message is opened and answered in one go, and the answer has every word", async () => {
  await zeile("Sommerfest").waitFor();
  await p.ereignisse();
  await zeile("Sommerfest").dblclick();
  await seite.keyboard.press("Control+r");
  await seite.keyboard.type("Ich bringe Kuchen mit.");
  const [{ fenster }] = await bis(async () => {
    const da = await briefe();
    return da.length && da;
  }, "the answer's window");
  const brief = await p.fenster(fenster);
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => (await text.innerText()).startsWith("Ich bringe Kuchen mit."), "every word");
});

test("who presses twice to answer gets one answer", async () => {
  await seite.keyboard.press("Control+1");
  await zeile("Technik & Praxis").click();
  await p.ereignisse();
  await seite.keyboard.press("Control+r", "Control+r");
  await new Promise((weiter) => setTimeout(weiter, 2000));
  assert.equal((await briefe()).length, 1);
});
