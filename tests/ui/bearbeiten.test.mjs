// A document's way through the editor, with a small editor as its package.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { brotliCompressSync } from "node:zlib";
import { bis, halteAuf, starteProgramm } from "./programm.mjs";

const wurzel = new URL("../..", import.meta.url).pathname;
const dokumente = join(process.env.HOME, "Documents");
let p, seite;

before(async () => {
  mkdirSync(dokumente, { recursive: true });
  p = await starteProgramm({ nachrichten: 200 });
  await p.verbinde();
  await p.rufe("modell_setzen", { url: p.gegenstellen.model, modell: "Probemodell" });
  const paket = join(p.angebot, "textblatt");
  cpSync(join(wurzel, "tests/editor/textblatt"), paket, { recursive: true });
  // Packages may bring files in compressed form only.
  writeFileSync(join(paket, "archiv.js.br"), brotliCompressSync(readFileSync(join(paket, "archiv.js"))));
  rmSync(join(paket, "archiv.js"));
  execFileSync(join(wurzel, "scripts/plugin-packen"), [paket, `${paket}.zip`]);
  const spieleEin = async (zugestimmt) => {
    await p.rufe("plugin_einspielen", { quelle: `${paket}.zip`, zugestimmt });
    return bis(async () => {
      const stand = await p.rufe("plugin_hol_stand");
      return !stand.laeuft && stand;
    });
  };
  // Whatever takes the editor's place gets the documents.
  const { phase, rechte } = await spieleEin([]);
  assert.equal(phase, "fragt");
  assert.equal((await spieleEin(rechte.map(([recht]) => recht))).phase, "fertig");
  await p.rufe("sync_now");
  await p.starteNachAbsturz();
  seite = await p.oeffnePosteingang();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const blatt = (fenster) => fenster.frameLocator("iframe[title=Textblatt]");
const schreibe = async (fenster, text) => {
  await blatt(fenster).getByLabel("Text").fill(text);
  await blatt(fenster).getByRole("button", { name: "Speichern" }).click();
  await blatt(fenster).getByText("Gespeichert").waitFor();
  await fenster.getByRole("status").getByText("gespeichert", { exact: true }).waitFor();
};
const haengeAn = (fenster) =>
  p.neuesFenster(() => fenster.getByRole("button", { name: "An Nachricht anhängen" }).click());
const sende = async (brief, betreff) => {
  await brief.getByLabel("An", { exact: true }).fill("cora@kunde.example");
  await brief.getByLabel("Betreff").fill(betreff);
  await brief.getByRole("button", { name: "Senden", exact: true }).click();
};

test("an attachment is changed and goes into a new message", async () => {
  const alle = await p.rufe("messages", {});
  let nachricht, anhang;
  for (const zeile of alle.filter((n) => n.hasAttachments)) {
    nachricht = await p.rufe("message", { id: zeile.id });
    anhang = nachricht.anhaenge.find((a) => a.name.endsWith(".docx"));
    if (anhang) break;
  }
  const mail = await p.kontext.newPage();
  // Quicker than the page knows what can be edited: the menu waits for that.
  const weiter = await halteAuf(mail, "plugin_editor");
  await mail.goto(
    `${new URL(seite.url()).origin}/index.html?fenster=mail&id=${encodeURIComponent(nachricht.id)}`,
  );
  await mail.getByRole("button", { name: `Mehr zu ${anhang.name}` }).click();
  await weiter();
  const fenster = await p.neuesFenster(() => mail.getByRole("menuitem", { name: "Bearbeiten" }).click());
  await mail.close();
  await fenster.getByText("noch nicht gespeichert").waitFor();
  await schreibe(fenster, "Geändert\n& ergänzt");
  const brief = await haengeAn(fenster);
  await brief.getByText(anhang.name).waitFor();
  await fenster.close();
  await sende(brief, "Plan, neue Fassung");
  const gesendet = async () => JSON.stringify(await p.steuere("sent"));
  await bis(async () => (await gesendet()).includes("neue Fassung"));
  assert.match(await gesendet(), /wordprocessingml/);
  await bis(async () => (await p.rufe("bearbeitungen_offen")).length === 0);
  await brief.close();
});

test("what isn't saved is lost only after a question; the model writes beside the editor", async () => {
  await seite.keyboard.press("Control+6");
  await seite.getByRole("button", { name: "Neu …" }).click();
  const fenster = await p.neuesFenster(() => seite.getByRole("menuitem", { name: "Neues Dokument" }).click());
  await schreibe(fenster, "Gespeichert");
  await fenster.getByRole("button", { name: "Schreiben lassen" }).click();
  await fenster.getByLabel("Was soll entstehen?").fill("Ein Satz zur Frist");
  await fenster.getByRole("button", { name: "Schreiben", exact: true }).click();
  await fenster.getByRole("button", { name: "Kopieren" }).waitFor();

  await blatt(fenster).getByLabel("Text").fill("Ungespeichert");
  const gefragt = fenster.waitForEvent("dialog");
  await fenster.getByRole("button", { name: "An Nachricht anhängen" }).click();
  await (await gefragt).dismiss();
  assert.equal(await blatt(fenster).getByLabel("Text").inputValue(), "Ungespeichert");
  // Without a window for the message, the document is still here.
  await fenster.route(/fenster_oeffnen/, (weg) => weg.abort());
  fenster.once("dialog", (frage) => frage.accept());
  await fenster.getByRole("button", { name: "An Nachricht anhängen" }).click();
  await blatt(fenster).locator("textarea:enabled").waitFor();
  assert.equal(await blatt(fenster).getByLabel("Text").inputValue(), "Gespeichert");
  const [{ schluessel }] = await p.rufe("bearbeitungen_offen");
  await p.rufe("bearbeitung_verwerfen", { schluessel });
  await fenster.close();
  p.klagen.length = 0; // the call that was cut
});

test("a new document outlives its window and the program, and is put away with a question", async () => {
  await seite.keyboard.press("Control+6");
  await seite.getByRole("button", { name: "Neu …" }).click();
  let fenster = await p.neuesFenster(() => seite.getByRole("menuitem", { name: "Neues Dokument" }).click());
  await schreibe(fenster, "Erste Fassung");
  await p.starteNachAbsturz();
  seite = await p.oeffnePosteingang();
  await seite.getByText("„Neu.docx“ ist bearbeitet").waitFor();
  await seite.keyboard.press("Control+6");
  fenster = await p.neuesFenster(() => seite.getByRole("button", { name: "Weiter bearbeiten" }).click());
  await blatt(fenster).locator("textarea:enabled").waitFor();
  assert.equal(await blatt(fenster).getByLabel("Text").inputValue(), "Erste Fassung");
  await seite.getByRole("button", { name: "Weiter bearbeiten" }).click();
  await seite.getByText("„Neu.docx“ ist schon in einem eigenen Fenster offen.").waitFor();
  writeFileSync(join(dokumente, "Neu.docx"), "alt");
  await fenster.getByRole("button", { name: "Ablegen …" }).click();
  await fenster.getByRole("dialog").getByRole("button", { name: "Dokumente" }).click();
  await fenster.getByRole("dialog").getByRole("button", { name: "Speichern", exact: true }).click();
  assert.equal(readFileSync(join(dokumente, "Neu.docx"), "utf8"), "alt");
  await fenster.getByRole("button", { name: "Ersetzen" }).click();
  await fenster.getByText(/^Abgelegt: .*Neu\.docx$/).waitFor();
  await fenster.close();
  await bis(async () => (await p.rufe("bearbeitungen_offen")).length === 0);
  // Two places may be saying so for a moment.
  await bis(async () => (await seite.getByText("„Neu.docx“ ist bearbeitet").count()) === 0);
});

test("a letter whose attachments the program no longer knows can still be sent", async () => {
  // As earlier versions kept it.
  await seite.evaluate(() => {
    const leer = { an: "", cc: "", bcc: "", html: "", mailId: "", konto: "", modus: "neu" };
    const brief = { ...leer, betreff: "Nach dem Absturz", uebernahme: "vergessen" };
    localStorage.setItem("qd.fensterdraft.alt", JSON.stringify(brief));
  });
  const brief = await p.kontext.newPage();
  await brief.goto(`${new URL(seite.url()).origin}/index.html?fenster=verfassen&token=alt`);
  await brief.getByRole("button", { name: "Ohne diese Anhänge weiter" }).click();
  await sende(brief, "Nach dem Absturz");
  await bis(async () => JSON.stringify(await p.steuere("sent")).includes("Nach dem Absturz"));
  await brief.close();
});

test("a file is open in one window at a time, and what others wrote into it isn't replaced unasked", async () => {
  const pfad = join(dokumente, "Neu.docx");
  const vorher = readFileSync(pfad);
  await seite.getByRole("navigation", { name: "Orte" }).getByRole("button", { name: "Dokumente" }).click();
  const oeffne = async () => {
    await seite.getByRole("option", { name: /Neu.docx/ }).click({ button: "right" });
    await seite.getByRole("menuitem", { name: "Bearbeiten" }).click();
  };
  const fenster = await p.neuesFenster(oeffne);
  await schreibe(fenster, "Hier geändert");
  await oeffne();
  await seite.getByText("„Neu.docx“ ist schon in einem eigenen Fenster offen.").waitFor();
  writeFileSync(pfad, "von anderswo");
  await fenster.getByRole("button", { name: "Ablegen …" }).click();
  await fenster.getByRole("dialog").getByRole("button", { name: "Speichern", exact: true }).click();
  await fenster.getByText("Die Datei wurde geändert, seit du sie geöffnet hast.").waitFor();
  writeFileSync(pfad, "von anderswo, noch einmal");
  await fenster.getByRole("button", { name: "Ersetzen" }).click();
  await fenster.getByText("Die Datei wurde geändert, seit du sie geöffnet hast.").waitFor();
  assert.equal(readFileSync(pfad, "utf8"), "von anderswo, noch einmal");
  await fenster.getByRole("button", { name: "Ersetzen" }).click();
  await fenster.getByText(/^Abgelegt: .*Neu\.docx$/).waitFor();
  await fenster.close();
  writeFileSync(pfad, vorher);
});

test("a file of this computer is changed, and discarded with a question", async () => {
  const pfad = join(dokumente, "Neu.docx");
  const vorher = readFileSync(pfad);
  await seite.getByRole("navigation", { name: "Orte" }).getByRole("button", { name: "Dokumente" }).click();
  await seite.getByRole("option", { name: /Neu.docx/ }).click({ button: "right" });
  const fenster = await p.neuesFenster(() => seite.getByRole("menuitem", { name: "Bearbeiten" }).click());
  await schreibe(fenster, "Zweite Fassung");
  await fenster.getByRole("button", { name: "Verwerfen …" }).click();
  await fenster.getByRole("dialog").getByRole("button", { name: "Verwerfen", exact: true }).click();
  await fenster.locator("iframe").waitFor({ state: "detached" });
  await bis(async () => (await p.rufe("bearbeitungen_offen")).length === 0);
  assert.deepEqual(readFileSync(pfad), vorher);
  await fenster.close();
});

test("only the editor reads and stores documents", async () => {
  const { schluessel } = await p.rufe("bearbeitung_neu", { endung: " .DOCX" });
  const programm = new URL(seite.url());
  const editor = `editor.localhost:${programm.port}`;
  const frage = (pfad, ursprung, data) =>
    p.kontext.request.fetch(new URL(`/${pfad}/${schluessel}`, programm).href, {
      method: data ? "POST" : "GET",
      data,
      headers: { Host: editor, Origin: ursprung },
    });
  for (const fremd of ["null", "tamrek://localhost", "plugkunden://localhost"]) {
    assert.equal((await frage("dokument", fremd)).status(), 403);
    assert.equal((await frage("ergebnis", fremd, "x")).status(), 403);
  }
  assert.equal((await frage("dokument", `http://${editor}`)).status(), 200);
  assert.equal((await frage("ergebnis", `http://${editor}`)).status(), 405);
  assert.equal((await p.rufe("bearbeitung_stand", { schluessel })).gespeichert, false);
});

test("the editor gets the fonts of this computer", async () => {
  const holeSchrift = (pfad) =>
    p.kontext.request.fetch(new URL(pfad, seite.url()).href, {
      headers: { Host: `editor.localhost:${new URL(seite.url()).port}` },
    });
  await seite.getByRole("button", { name: "Einstellungen", exact: true }).click();
  await seite.getByRole("button", { name: "Erweiterungen", exact: true }).click();
  await seite.getByRole("button", { name: "Schriften einlesen" }).click();
  await seite.getByText("dazugenommen").waitFor();
  const liste = await (await holeSchrift("/sdkjs/common/AllFonts.js")).text();
  const [, id] = /"(k\w+\/000)"/.exec(liste);
  assert.equal((await holeSchrift(`/fonts/${id}`)).status(), 200);
  await p.starteNachAbsturz();
  await bis(async () => (await p.rufe("schriften_stand")).da); // is found in the background
  assert.equal((await p.rufe("schriften_verwerfen")).da, false);
});
