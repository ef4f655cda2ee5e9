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

/** The window of a letter to Eva, ready to be sent. */
async function geschriebener(betreff) {
  const brief = await p.neuesFenster(() =>
    seite.keyboard.pressAndType("Control+n", `eva@fremd.example\t${betreff}\tHallo`),
  );
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => (await text.innerText()).startsWith("Hallo"));
  return brief;
}

/** What stands in the letter that `tu` opens, once it begins like that. */
const schreibt = (tu, anfang) =>
  p.gebremst(async () => {
    await p.ereignisse();
    await p.blind(tu);
    const [{ fenster }] = await bis(async () => {
      const da = await briefe();
      return da.length && da;
    }, "the letter's window");
    const brief = await p.fenster(fenster);
    const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
    await bis(async () => (await text.innerText()).startsWith(anfang), anfang);
    return brief;
  });

test("a message is opened and answered in one go, and the answer has every word", async () => {
  await zeile("Sommerfest").click();
  await schreibt(async () => {
    await seite.keyboard.press("Enter", "Control+r");
    await seite.keyboard.type("Ich bringe Kuchen mit.");
  }, "Ich bringe Kuchen mit.");
});

test("who sends a letter answers the next message at once, and loses no word of it", async () => {
  await seite.keyboard.press("Control+1");
  const erster = await geschriebener("Vorher");
  const naechste = await zeile("Technik & Praxis").stelle();
  await schreibt(async () => {
    await erster.keyboard.press("Control+Enter");
    await seite.mouse.click(naechste);
    await seite.keyboard.press("Control+r");
    await seite.keyboard.type("Danke für das Heft.");
  }, "Danke für das Heft.");
  await versandt("Vorher");
});

test("who goes on to a message while a letter opens writes to its sender, not in that letter", async () => {
  await seite.keyboard.press("Control+1");
  const naechste = await zeile("Technik & Praxis").stelle();
  await p.ereignisse();
  await p.gelaehmt(() =>
    p.blind(async () => {
      await seite.keyboard.press("Control+n");
      await seite.keyboard.type("eva");
      await seite.mouse.click(naechste);
      await seite.keyboard.press("Control+r");
      await seite.keyboard.type("Danke.");
    }),
  );
  const offen = [];
  await bis(async () => offen.push(...(await briefe())) && offen.length === 2, "both letters");
  const [neuer, antwort] = await Promise.all(offen.map(({ fenster }) => p.fenster(fenster)));
  await neuer.getByLabel("An", { exact: true }).hatWert("eva");
  const text = antwort.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => (await text.innerText()).startsWith("Danke."), "every word");
});

test("a draft that is opened once more is written on at once, whoever presses too often", async () => {
  await p.rufe("entwurf_speichern", {
    an: ["eva@fremd.example"],
    betreff: "Angebot",
    html: "<p>Guten Tag.</p>",
  });
  await seite.keyboard.press("Control+1");
  await seite.getByText("Entwürfe", { exact: true }).first().click();
  const entwurf = await zeile("Angebot").stelle();
  const brief = await schreibt(async () => {
    for (let i = 0; i < 2; i++) await seite.mouse.click(entwurf, { mal: 2, pause: 40 });
    await seite.keyboard.type(" Gern.");
  }, "Guten Tag. Gern.");
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await p.blind(async () => {
    await seite.mouse.click(entwurf, { mal: 2, pause: 40 });
    await seite.keyboard.type(" Bis bald.");
  });
  await bis(async () => /Guten Tag. Gern. Bis bald./.test(await text.innerText()), "the words in between");
  await seite.getByText("Posteingang", { exact: true }).first().click();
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
  const erster = await geschriebener("Der erste");
  const zweiter = await p.neuesFenster(async () => {
    await p.gelaehmt(async () => {
      await erster.keyboard.press("Control+Enter", "Control+n");
      await erster.keyboard.type("max.muster@kunde.example\tDer zweite\tAlles da.");
    });
    await bis(async () => (await p.ereignisse()).some((e) => e.art === "fenster_zu"));
    await seite.keyboard.press("Shift"); // a window manager would bring it to the front
  });
  await versandt("Der erste");
  const ganz = zweiter.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(async () => /Alles da\./.test(await ganz.innerText()), "the last word");
  await zweiter.keyboard.press("Control+Enter");
  const mail = await versandt("Der zweite");
  assert.deepEqual(mail.recipients, ["max.muster@kunde.example"]);
});
