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

test("a letter is written and sent without a look at its window, and has every word in its place", async () => {
  // Corrections are no keys for the message that is open: the next test finds it where it was.
  await zeile("Sommerfest").click();
  for (const [an, empfaenger] of [
    ["max.muster@kunde.example", "max.muster@kunde.example"],
    ["carla", "carla.winter@nordlicht.example"], // whose name nobody else has
    ["eva@fremd.examplf\be", "eva@fremd.example"],
  ]) {
    const betreff = `Plan für ${an.slice(0, 5)}`;
    const brief = await p.neuesFenster(() =>
      seite.keyboard.pressAndType("Control+n", `${an}\t${betreff}\tHallo,\nder Plann\b kommt morgen.`),
    );
    const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
    await bis(async () => /morgen\./.test(await text.innerText()), "the last word");
    await brief.keyboard.press("Control+Enter");
    const mail = await versandt(betreff);
    assert.deepEqual(mail.recipients, [empfaenger]);
    assert.match(mail.mime, /Hallo,\s+der Plan kommt morgen\./);
  }
});

test("a message is opened and answered in one go, and the answer has every word", async () => {
  await zeile("Sommerfest").click();
  await p.ereignisse();
  await seite.keyboard.press("Enter", "Control+r");
  await seite.keyboard.type("Ich bringe Kuchen mit.");
  const [{ fenster }] = await bis(async () => {
    const da = await briefe();
    return da.length && da;
  }, "the answer's window");
  const brief = await p.fenster(fenster);
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => (await text.innerText()).startsWith("Ich bringe Kuchen mit."), "every word");
});

test("a subject that was typed over before its window stood comes back", async () => {
  await seite.keyboard.press("Control+1");
  await zeile("Technik & Praxis").click();
  const brief = await p.neuesFenster(() =>
    seite.keyboard.pressAndType("Control+Shift+f", "eva@fremd.example\tNeuer Plan"),
  );
  const betreff = brief.getByLabel("Betreff");
  await betreff.hatWert("Neuer Plan");
  await brief.keyboard.press("Control+z");
  await betreff.hatWert(/^WG: Fördertechnik aktuell/);
});

test("who presses twice to answer gets one answer", async () => {
  await seite.keyboard.press("Control+1");
  await zeile("Technik & Praxis").click();
  await p.ereignisse();
  await seite.keyboard.press("Control+r", "Control+r");
  await new Promise((weiter) => setTimeout(weiter, 2000));
  assert.equal((await briefe()).length, 1);
});

test("who sends a letter and writes the next at once loses no word of it", async () => {
  await seite.keyboard.press("Control+1");
  const erster = await p.neuesFenster(() =>
    seite.keyboard.pressAndType("Control+n", "eva@fremd.example\tDer erste\tHallo"),
  );
  const text = erster.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => (await text.innerText()).startsWith("Hallo"));
  const zweiter = await p.neuesFenster(() =>
    p.gelaehmt(async () => {
      await erster.keyboard.press("Control+Enter", "Control+n");
      await erster.keyboard.type("max.muster@kunde.example\tDer zweite\tAlles da.");
    }),
  );
  await versandt("Der erste");
  const ganz = zweiter.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => /Alles da\./.test(await ganz.innerText()), "the last word");
  await zweiter.keyboard.press("Control+Enter");
  const mail = await versandt("Der zweite");
  assert.deepEqual(mail.recipients, ["max.muster@kunde.example"]);
});
