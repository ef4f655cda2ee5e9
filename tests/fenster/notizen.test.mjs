// Notes that are written in two windows at once.
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { bis, kopiere, starteFenster, test } from "./fenster.mjs";

const p = await starteFenster();
const konto = p.gegenstellen.address;
const hier = p.seite;
const textIn = (fenster) => fenster.getByRole("textbox", { name: "Text der Notiz" });
const gespeichert = async () => (await p.rufe("notizen", { suche: "Einkauf", konto }))[0]?.text ?? "";

test("two windows that write in turn, before either has saved, lose no letter", async () => {
  await hier.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name: "Notizen" }).click();
  await hier.getByRole("button", { name: "Neue Notiz" }).first().click();
  await bis(() => hier.getByLabel("Titel", { exact: true }).hatFokus(), "the title has the keys");
  await hier.keyboard.type("Einkauf\nMilch,");
  await bis(async () => (await gespeichert()).includes("Milch"));
  const dort = await p.neuesFenster(() => hier.getByRole("button", { name: "In eigenem Fenster" }).click());
  await textIn(dort).getByText("Milch").waitFor();
  await textIn(dort).click();
  await dort.keyboard.press("Control+End", "Return");
  const worte = ["Milch"];
  for (let i = 10; i < 20; i++)
    for (const [wort, fenster, anderes] of [
      [`dort${i}`, dort, hier],
      [`hier${i}`, hier, dort],
    ]) {
      await fenster.keyboard.type(`${wort},`);
      await textIn(anderes).getByText(`${wort},`).waitFor();
      worte.push(wort);
    }
  const fehlen = async (text) => worte.filter((w) => !text.split(/[\s,]+/).includes(w));
  for (const lies of [gespeichert, () => textIn(hier).innerText(), () => textIn(dort).innerText()]) {
    let text;
    await bis(async () => !(await fehlen((text = await lies()))).length).catch(async () =>
      assert.deepEqual(await fehlen(text), [], text),
    );
  }
  assert.equal((await p.rufe("notizen", { suche: "Einkauf", konto })).length, 1);
});

test("who puts a note into a window of its own and types on writes in that note", async () => {
  await hier.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name: "Notizen" }).click();
  await hier.locator(".qd-notiz", { hasText: "Drehmomente" }).click();
  const knopf = await hier.getByRole("button", { name: "In eigenem Fenster" }).stelle();
  const alle = async () => (await p.rufe("notizen", { suche: "", konto })).length;
  const vorher = await alle();
  const satz = ["type", "--args", 1, "--delay", 0, "--", " und M24 folgt"];
  const dort = await p.neuesFenster(() => hier.mouse.move(knopf, "click", 1, ...satz));
  await bis(async () => /M20: 410 Nm und M24 folgt$/.test((await textIn(dort).innerText()).trim()));
  assert.equal(await alle(), vorher);
});

test("who pauses behind a blank goes on behind it, when another window writes in the same note meanwhile", async () => {
  await hier.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name: "Notizen" }).click();
  await hier.getByRole("button", { name: "Neue Notiz" }).first().click();
  await bis(() => hier.getByLabel("Titel", { exact: true }).hatFokus(), "the title has the keys");
  await hier.keyboard.type("Rede\nLiebe ");
  const rede = async () => (await p.rufe("notizen", { suche: "Rede", konto }))[0]?.text ?? "";
  await bis(async () => (await rede()).includes("Liebe"));
  // From then on nobody remembers what was typed, and a window that opens now reads what is stored.
  await new Promise((weiter) => setTimeout(weiter, 6000));
  const dort = await p.neuesFenster(() => hier.getByRole("button", { name: "In eigenem Fenster" }).click());
  await textIn(dort).getByText("Liebe").waitFor();
  await textIn(dort).click();
  await dort.keyboard.press("Control+End", "Return");
  await dort.keyboard.type("Prost!");
  await textIn(hier).getByText("Prost!").waitFor();
  await hier.keyboard.type("Freunde");
  await bis(async () => /Liebe Freunde\s+Prost!/.test(await rede()), "the words stand apart");
});

test("a picture that is still on its way when another note is opened comes into its own", async () => {
  await hier.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name: "Notizen" }).click();
  await hier.getByRole("button", { name: "Neue Notiz" }).first().click();
  await bis(() => hier.getByLabel("Titel", { exact: true }).hatFokus(), "the title has the keys");
  await hier.keyboard.type("Aushang\nSeht:");
  const aushang = async () => (await p.rufe("notizen", { suche: "Aushang", konto }))[0];
  await bis(async () => (await aushang())?.text.includes("Seht:"));
  const bild = await readFile(new URL("../../src/fenster/webkit/symbole/qxv-vemra.png", import.meta.url));
  await kopiere({ "image/png": Buffer.concat([bild, Buffer.alloc(3_000_000)]) });
  const andere = await hier.getByText("Ideen für die Messe").first().stelle();
  await hier.mouse.move(andere, "key", "ctrl+v", "click", 1);
  await bis(async () => /Seht:.*<img/s.test((await aushang()).html ?? ""), "the picture is in the note");
  assert.doesNotMatch((await p.rufe("notizen", { suche: "Messe", konto }))[0].html ?? "", /<img/);
});

test("who types and goes on to another note at once gets that one, whatever the typing moves", async () => {
  await hier.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name: "Notizen" }).click();
  const zeile = (titel) => hier.locator(".qd-notiz", { hasText: titel });
  await zeile("Schlüssel liegt").click();
  await textIn(hier).click();
  const andere = await zeile("Zugang Baustelle").stelle();
  await p.gelaehmt(async () => {
    await hier.keyboard.type("im Büro");
    await hier.mouse.click(andere);
  });
  await hier.getByLabel("Titel", { exact: true }).hatWert("Zugang Baustelle");
});

test("a note that is moved while it is written stays one, in every window", async () => {
  await hier.ansicht("Notizen");
  await hier.getByRole("button", { name: "Neue Notiz" }).first().click();
  await bis(() => hier.getByLabel("Titel", { exact: true }).hatFokus(), "the title has the keys");
  await hier.keyboard.type("Umzug\nKisten");
  const umzug = async () => (await p.rufe("notizen", { suche: "Umzug", konto }))[0];
  await bis(async () => (await umzug())?.text.includes("Kisten"));
  const einmal = async (fenster) => {
    await fenster.locator(".qd-notizblatt").getByRole("button", { name: "Verschieben" }).waitFor();
    assert.equal(await fenster.locator(".qd-notiz", { hasText: "Umzug" }).count(), 1);
  };
  await hier.getByRole("button", { name: "Verschieben" }).click();
  await hier.getByRole("menu").locator("button", { hasText: "Besprechungen" }).click();
  const fach = (fenster) => fenster.getByRole("treeitem", { name: "Besprechungen" });
  await bis(async () => (await fach(hier).innerText()).includes("3"), "it is moved here");
  const dort = await p.neuesFenster(() => hier.getByRole("button", { name: "In eigenem Fenster" }).click());
  await textIn(dort).getByText("Kisten").waitFor();
  await einmal(dort);
  // … and on the telephone.
  await p.steuere("device", { mailbox: konto, item: "Umzug", do: "move", folder: "Notizen" });
  await hier.getByRole("button", { name: "Abgleichen" }).click();
  for (const fenster of [hier, dort]) {
    await bis(async () => (await fach(fenster).innerText()).includes("2"), "it is moved there");
    await einmal(fenster);
  }
});
