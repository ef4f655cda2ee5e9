// What is said into a microphone stands as text at the cursor, in the chat and in a letter.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { BIN, bis, starteProgramm } from "./programm.mjs";

const wurzel = new URL("../..", import.meta.url).pathname;
let p, seite;

const knopf = (name, wo = seite) => wo.getByRole("button", { name, exact: true });
const eingabe = () => seite.getByLabel("Nachricht an Vemra");

before(async () => {
  p = await starteProgramm();
  await p.verbinde();
  await p.rufe("modell_setzen", { url: p.gegenstellen.model, modell: "Probemodell" });
  seite = await p.oeffnePosteingang();
  await seite.keyboard.press("Control+j");
  await eingabe().waitFor();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

test("the microphone is there as soon as a speech model is installed", async () => {
  assert.equal(await knopf("Diktieren").count(), 0);
  const modell = join(p.angebot, "modell");
  await mkdir(modell);
  execFileSync(join(BIN, "test_diktat"), ["--modell", modell]);
  const dateien = { gewichte: "model.safetensors", wortschatz: "tokenizer.json", aufbau: "config.json" };
  await writeFile(
    join(modell, "plugin.json"),
    JSON.stringify({
      kennung: "diktat",
      name: "Diktat",
      fassung: "1.0",
      art: "modell",
      modell: { zweck: "diktat", ...dateien },
      vertrag: 1,
    }),
  );
  execFileSync(join(wurzel, "scripts/plugin-packen"), [modell, join(p.angebot, "modell.zip")]);
  await knopf("Einstellungen").click();
  await knopf("Erweiterungen").click();
  await seite.getByLabel("Adresse des Pakets").fill(`${p.gegenstellen.files}/modell.zip`);
  await knopf("Einspielen").click();
  await knopf("Diktieren").waitFor();
  await seite.getByText("Diktat 1.0", { exact: true }).waitFor();
  assert.equal(await seite.getByText("nach einem Neustart").count(), 0);
});

test("it is used after the user has agreed once, and says what is missing", async () => {
  await knopf("Diktieren").click();
  await knopf("Abbrechen", seite.getByRole("dialog")).click();
  await knopf("Diktieren").click();
  await knopf("Erlauben").click();
  await seite.getByText("Das Mikrofon ist für dieses Programm gesperrt.").waitFor();
  await knopf("Schließen").click();
  await p.kontext.grantPermissions(["microphone"]);
});

test("what was said stands at the cursor of the chat", async () => {
  await eingabe().fill("Bitte Angebot");
  await eingabe().press("Home");
  for (let i = 0; i < 5; i++) await eingabe().press("ArrowRight");
  await knopf("Diktieren").click();
  await seite.waitForFunction(
    () => Number(document.querySelector(".qd-pegel")?.style.getPropertyValue("--pegel")) > 0.1,
  );
  await knopf("Diktat beenden").click();
  await seite.waitForFunction(() => /^Bitte \S.+ Angebot$/s.test(document.querySelector("textarea").value));
});

test("Abbrechen ends it while it listens and while it writes", async () => {
  await eingabe().fill("Bleibt");
  await knopf("Diktieren").click();
  await knopf("Diktat beenden").waitFor();
  await knopf("Abbrechen").click();
  await knopf("Diktieren").and(seite.locator(":enabled")).click();

  let antworte;
  await seite.route("**/diktat_hier*", (ruf) => (antworte = () => ruf.fulfill({ json: "Zu spät" })));
  await knopf("Diktat beenden").click();
  await seite.getByText("Wird geschrieben").waitFor();
  await knopf("Abbrechen").click();
  await knopf("Diktieren").and(seite.locator(":enabled")).waitFor();
  await antworte();
  await seite.unroute("**/diktat_hier*");
  assert.equal(await eingabe().inputValue(), "Bleibt");
});

test("what was said until the microphone goes away is written", async () => {
  await eingabe().fill("");
  await seite.evaluate(() => {
    const geraete = navigator.mediaDevices;
    const oeffne = geraete.getUserMedia.bind(geraete);
    geraete.getUserMedia = async (was) => (window.strom = await oeffne(was));
  });
  await knopf("Diktieren").click();
  await seite.waitForFunction(
    () => Number(document.querySelector(".qd-pegel")?.style.getPropertyValue("--pegel")) > 0.1,
  );
  await seite.evaluate(() => window.strom.getAudioTracks()[0].dispatchEvent(new Event("ended")));
  await seite.waitForFunction(() => document.querySelector("textarea").value.length > 3);
  await knopf("Diktieren").and(seite.locator(":enabled")).waitFor();
});

test("a letter is dictated while its subject is typed", async () => {
  const fenster = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  const text = fenster.getByLabel("Text der Nachricht");
  await text.click();
  await fenster.keyboard.type("Hallo Anna,");
  await knopf("Diktieren", fenster).click();
  await knopf("Diktat beenden", fenster).click();
  await fenster.getByLabel("Betreff").fill("Kran");
  await text.getByText(/^Hallo Anna, \S/).waitFor();
  await fenster.keyboard.type("bahn");
  assert.equal(await fenster.getByLabel("Betreff").inputValue(), "Kranbahn");
});

/** Speaks, and says what is heard once the returned function is called. */
async function sprich(fenster, gehoert) {
  let antworte;
  await fenster.route("**/diktat_hier*", (ruf) => (antworte = () => ruf.fulfill({ json: gehoert })));
  await knopf("Diktieren", fenster).click();
  await knopf("Diktat beenden", fenster).click();
  await bis(() => antworte, "the recording arrives");
  return async () => {
    await antworte();
    await knopf("Diktieren", fenster).and(fenster.locator(":enabled")).waitFor();
    await fenster.unroute("**/diktat_hier*");
  };
}

test("the words come to where the cursor stood, and who types elsewhere goes on there", async () => {
  await eingabe().fill("Bitte Angebot");
  for (let i = 0; i < 8; i++) await eingabe().press("ArrowLeft");
  const imChat = await sprich(seite, "das große");
  await eingabe().press("Control+End");
  await eingabe().pressSequentially(" an Kr");
  await imChat();
  await eingabe().pressSequentially("aus");
  assert.equal(await eingabe().inputValue(), "Bitte das große Angebot an Kraus");

  const fenster = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  const text = fenster.getByLabel("Text der Nachricht");
  await text.click();
  await fenster.keyboard.type("Hallo Anna,");
  const imBrief = await sprich(fenster, "danke für den Plan.");
  await fenster.keyboard.press("Enter");
  await fenster.keyboard.type("Mit freundli");
  await imBrief();
  await fenster.keyboard.type("chen");
  assert.deepEqual(await text.locator("p").allInnerTexts(), [
    "Hallo Anna, danke für den Plan.",
    "Mit freundlichen",
  ]);
});

test("no letter goes without the words that are still being written", async () => {
  const fenster = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await fenster.getByLabel("An", { exact: true }).fill("cora@kunde.example");
  await fenster.getByLabel("Betreff").fill("Kran");
  await fenster.getByLabel("Text der Nachricht").click();
  const fertig = await sprich(fenster, "Der Kran kommt am Montag.");
  await fenster.keyboard.press("Control+Enter");
  await fenster.getByText("Das geht erst, wenn dein Diktat im Text steht.").waitFor();
  await fertig();
  await fenster.keyboard.press("Control+Enter");
  const briefe = await bis(async () => {
    const gesendet = await p.steuere("sent");
    return gesendet.length && JSON.stringify(gesendet);
  });
  assert.match(briefe, /Der Kran kommt am Montag/);
});

test("who looks at something else finds the words in the note when he comes back", async () => {
  const ansicht = (name) =>
    seite.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name }).click();
  const text = seite.getByLabel("Text der Notiz");
  await ansicht("Notizen");
  await text.or(seite.locator(".qd-rahmen-liste")).first().waitFor();
  await seite.keyboard.press("Control+n");
  await seite.getByLabel("Titel", { exact: true }).fill("Kranplatz");
  await text.click();
  await seite.keyboard.type("Montag");
  const blatt = seite.locator(".qd-notizblatt");
  await knopf("Diktieren", blatt).click();
  await knopf("Diktat beenden", blatt).waitFor();
  let antworte;
  await seite.route("**/diktat_hier*", (ruf) => (antworte = () => ruf.fulfill({ json: "Der Kran kommt." })));
  await ansicht("E-Mail");
  await bis(() => antworte, "what was said until then is written");
  await p.behalten("Kranplatz", false); // by now the note is stored, and has another id
  await antworte();
  await ansicht("Notizen");
  await seite.getByRole("option", { name: /Kranplatz/ }).click();
  await text.getByText("Der Kran kommt.").waitFor();
  await text.getByText("Montag").waitFor();
  await bis(async () => (await p.rufe("notizen")).some((n) => n.text.includes("Der Kran kommt.")));
  assert.equal((await p.rufe("notizen")).filter((n) => n.titel === "Kranplatz").length, 1);
  await seite.unroute("**/diktat_hier*");
});
