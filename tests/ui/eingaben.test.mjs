// What somebody types and changes stays, and goes where it was meant.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { bis, gezeichnet, halteAuf, starteProgramm } from "./programm.mjs";

let p, seite;
const knopf = (name, wo = seite) => wo.getByRole("button", { name, exact: true });
const ansicht = (name) =>
  seite.getByRole("navigation", { name: "Ansichten" }).getByRole("button", { name }).click();
const blatt = (name) =>
  seite.getByRole("navigation", { name: "Einstellungen" }).getByRole("button", { name }).click();

before(async () => {
  p = await starteProgramm({ nachrichten: 20, kontakte: 10 });
  await p.verbinde();
  seite = await p.oeffnePosteingang();
});
after(async () => {
  assert.deepEqual(p.klagen, []);
  await p.beende();
});

test("what arrives while another view is shown stands in the list afterwards", async () => {
  await ansicht("Kalender");
  await seite.locator("[data-termin]").first().waitFor();
  const { address: to } = p.gegenstellen;
  await p.steuere("deliver", {
    to,
    from: "a@fremd.example",
    name: "A",
    subject: "Derweil gekommen",
    text: "x",
  });
  const ungelesen = () => seite.locator(".qd-ansichten").getByRole("button", { name: "E-Mail" }).innerText();
  const vorher = await ungelesen();
  await p.rufe("sync_now");
  await bis(async () => (await ungelesen()) !== vorher);
  await seite.waitForTimeout(2500); // no more news that would bring it anyway
  await ansicht("E-Mail");
  await seite.locator(".qd-zeile", { hasText: "Derweil gekommen" }).waitFor();
});

test("what was seen comes back as it was, and the next view is drawn before the click", async () => {
  const ordner = (name) => seite.getByRole("treeitem", { name }).first();
  const eingang = seite.getByRole("listbox", { name: /Posteingang/ }).getByRole("option");
  await eingang.first().waitFor();
  await ordner(/^Gesendete/).click();
  await seite.getByRole("listbox", { name: /Gesendete/ }).waitFor();
  const weiter = await halteAuf(seite, "messages");
  await ordner(/^Posteingang/).click();
  await eingang.first().waitFor();
  await weiter();

  await seite.getByRole("button", { name: /^Kontakte/ }).hover();
  await seite.locator("[data-gruppe=kontakte]").waitFor({ state: "attached" });
  await seite.getByRole("button", { name: /^Kalender/ }).click();
  // The folders take in that they aren't shown. Their view keeps its place all the same.
  const post = seite.locator("[data-gruppe=mail]");
  await bis(async () => (await post.locator("[role=treeitem][aria-selected=true]").count()) === 0);
  for (const ruhende of [post, seite.locator("[data-gruppe=kontakte]")])
    assert.ok(await ruhende.evaluate((e) => e.offsetWidth > 0));
  await ansicht("E-Mail");
});

test("a view comes with the press of the mouse, and no key finds the one that only stands ready", async () => {
  const aufgaben = seite.locator("[data-gruppe=aufgaben]");
  const sichtbar = () => aufgaben.evaluate((e) => getComputedStyle(e).visibility === "visible");
  const ruht = () => aufgaben.evaluate((e) => e.hasAttribute("data-ruht"));
  await seite.getByRole("button", { name: /^Aufgaben/ }).hover();
  await bis(sichtbar);
  await seite.keyboard.press("Tab");
  assert.equal(await sichtbar(), false);
  await seite.mouse.down();
  assert.equal(await ruht(), false);
  await seite.mouse.move(700, 400); // so no click follows
  await seite.mouse.up();
  assert.equal(await seite.evaluate(() => document.activeElement === document.body), true);
  await ansicht("E-Mail");
  assert.equal(await ruht(), true);
});

test("a message is read from its beginning, and stands where it was when its view comes back", async () => {
  const text = seite.locator(".qd-lesen-rollen");
  const oben = () => text.evaluate((e) => e.scrollTop);
  const zeilen = seite.locator(".qd-mail-liste [role=option]");
  const groesse = seite.viewportSize();
  await zeilen.nth(0).click();
  await text.waitFor();
  await seite.setViewportSize({ width: groesse.width, height: 220 });
  const gelesen = await text.evaluate((e) => {
    e.scrollTop = 40;
    return e.scrollTop;
  });
  assert.ok(gelesen > 0);
  await ansicht("Kalender");
  await ansicht("E-Mail");
  assert.equal(await oben(), gelesen);
  await text.focus();
  await zeilen.nth(1).click();
  await bis(async () => (await oben()) === 0);
  await seite.setViewportSize(groesse);
});

test("a message can be archived from a window that doesn't know the folders yet", async () => {
  const zeile = seite.locator(".qd-zeile", { hasText: "Derweil gekommen" });
  const weiter = await halteAuf(p.kontext, "folders");
  const fenster = await p.neuesFenster(() => zeile.dblclick());
  await fenster.getByRole("button", { name: "Archivieren" }).click();
  await weiter();
  await zeile.waitFor({ state: "detached" });
  // The main window opens no other one: nobody looks there, and it would count as read.
  await seite.getByText("Keine Nachricht gewählt.").waitFor();
  await fenster.close();
});

test("a view that was left takes no keys, loads nothing, and knows then what became of its message", async () => {
  const konto = p.gegenstellen.address;
  const ordner = await p.rufe("folders", { konto });
  const mit = (rolle) => ordner.find((o) => o.role === rolle).id;
  const [{ id, subject }] = await p.rufe("messages", { folder: mit("inbox"), konto, ab: 0, anzahl: 1 });
  const offene = seite.locator(".qd-lesen", { hasText: subject });
  await seite.locator(".qd-mail-liste .qd-zeile", { hasText: subject }).first().click();
  await offene.waitFor();
  await ansicht("Kalender");
  await offene.waitFor({ state: "hidden" });
  const gefragt = [];
  const merke = (r) => gefragt.push(new URL(r.url()).pathname);
  seite.on("request", merke);
  await seite.keyboard.press("Delete");
  await gezeichnet(seite);
  assert.equal((await p.rufe("message", { id, konto })).folder, mit("inbox"));
  const neues = seite.waitForRequest(/aufruf\/folders/);
  await p.rufe("loeschen", { id, konto });
  await p.rufe("sync_now");
  await p.rufe("ordner_leeren", { ordner: mit("trash"), konto });
  await neues;
  seite.off("request", merke);
  assert.deepEqual(
    gefragt.filter((pfad) => /\/messages?$/.test(pfad)),
    [],
  );
  await ansicht("E-Mail");
  await seite.getByText("Die Nachricht liegt hier nicht mehr.").waitFor();
});

test("folders keep their names for a screen reader where only their symbols show", async () => {
  const gross = seite.viewportSize();
  await seite.setViewportSize({ width: 1100, height: 700 });
  await seite.locator(".qd-zu").waitFor();
  for (const name of ["Posteingang", "Rechnungen"])
    await seite.getByRole("treeitem", { name }).first().waitFor();
  await seite.getByRole("button", { name: "Postausgang" }).waitFor();
  // Whoever is led to a folder there still sees the symbols.
  const ordner = seite.getByRole("treeitem", { name: "Rechnungen" }).first();
  await ordner.evaluate((e) => e.scrollIntoView({ inline: "center" }));
  assert.ok(
    (await ordner.locator("i").first().boundingBox()).x >= (await seite.locator(".qd-zu").boundingBox()).x,
  );
  await seite.setViewportSize(gross);
});

test("a zoom of 200 % in a small window leaves the side bars their symbols, and the rest its room", async () => {
  const gross = seite.viewportSize();
  await seite.setViewportSize({ width: 550, height: 350 });
  for (const name of ["Kalender", "Kontakte", "Aufgaben", "Notizen"]) {
    await ansicht(name);
    await bis(async () => (await seite.getByRole("main").boundingBox()).width >= 400, name);
  }
  // Where to search is still to be chosen.
  await ansicht("E-Mail");
  await knopf("Suche eingrenzen").click();
  await seite.getByRole("combobox", { name: "Suchbereich" }).selectOption("Alle Postfächer");
  await seite.keyboard.press("Escape");
  await seite.setViewportSize(gross);
});

test("several tasks are typed one after the other, due dates included", async () => {
  await ansicht("Aufgaben");
  await seite.getByLabel("Neue Aufgabe", { exact: true }).click();
  for (const titel of ["Angebot schreiben", "Saal buchen"]) {
    await seite.keyboard.type(titel);
    await seite.keyboard.press("Tab");
    await seite.keyboard.type("morgen");
    await seite.keyboard.press("Enter");
    await seite.getByRole("option", { name: titel }).waitFor();
  }
  await seite.keyboard.type("x");
  assert.equal(await seite.getByLabel("Neue Aufgabe", { exact: true }).inputValue(), "x");
  // A due date that can't be read isn't left out quietly.
  await seite.getByLabel("Frist", { exact: true }).fill("mrogen");
  await knopf("Anlegen").click();
  assert.equal(await seite.evaluate(() => document.activeElement.ariaLabel), "Frist");
  assert.equal(await seite.getByLabel("Neue Aufgabe", { exact: true }).inputValue(), "x");
  await bis(async () => {
    const offene = (await p.rufe("aufgaben", { nurOffene: true })).map((a) => a.titel);
    return offene.includes("Angebot schreiben") && offene.includes("Saal buchen");
  });
});

test("the form for an appointment keeps its days and its rhythm, and is not lost by a slip", async () => {
  await ansicht("Kalender");
  await seite.keyboard.press("Control+n");
  const formular = seite.getByRole("dialog", { name: "Neuer Termin" });
  await formular.getByLabel("Titel").fill("Messebau");
  const lies = (name) => formular.getByLabel(name, { exact: true }).inputValue();
  const schreib = async (name, text) => {
    await formular.getByLabel(name, { exact: true }).fill(text);
    await seite.keyboard.press("Tab");
  };
  await schreib("Beginn, Tag", "3.2.2031");
  await schreib("Beginn, Uhrzeit", "9");
  // A weekday for the end counts from the beginning: 3 February 2031 is a Monday.
  await schreib("Ende, Tag", "di");
  const letzter = await lies("Ende, Tag");
  assert.match(letzter, /4\. Feb/);
  await formular.getByLabel("Ende, Uhrzeit").focus();
  for (let i = 0; i < 4; i++) await seite.keyboard.press("ArrowDown");
  await schreib("Ende, Uhrzeit", "17");
  assert.equal(await lies("Ende, Tag"), letzter);

  await formular.getByLabel("Wiederholung", { exact: true }).selectOption("Wöchentlich");
  const jede = formular.getByRole("spinbutton");
  await jede.click();
  await seite.keyboard.press("Control+a");
  await seite.keyboard.type("2");
  await formular.getByText("Jede 2. Woche").waitFor();

  await seite.keyboard.press("Escape");
  await knopf("Weiter bearbeiten").click();
  await seite.mouse.click(5, 5);
  await knopf("Weiter bearbeiten").click();
  await p.behalten("Messebau");
  await seite.reload(); // as by an update
  await knopf("Weiterschreiben").click();
  assert.equal(await lies("Titel"), "Messebau");
  assert.equal(await lies("Ende, Tag"), letzter);
  await formular.getByText("Jede 2. Woche").waitFor();
  // A day that can't be read isn't quietly the one before it.
  await schreib("Ende, Tag", "irgendwann");
  await knopf("Speichern", formular).click();
  const unklar = formular.getByLabel("Ende, Tag", { exact: true });
  await bis(() => unklar.evaluate((e) => e === document.activeElement && /Datum/.test(e.validationMessage)));
  // The day before the first one is a slip, and not next year's; whole days last one day at least.
  await formular.getByLabel("Ganztägig").check();
  await schreib("Ende, Tag", "2.2.");
  await knopf("Speichern", formular).click();
  await formular.getByText("Der Termin endet vor seinem Beginn.").waitFor();
  await knopf("Abbrechen", formular).click();
  await knopf("Verwerfen").click();
  await formular.waitFor({ state: "detached" });
});

test("a contact that is being written outlives the page, and is gone when it was cancelled", async () => {
  await ansicht("Kontakte");
  await seite.keyboard.press("Control+n");
  const name = seite.getByLabel("Name", { exact: true });
  await name.fill("Frau Halb");
  await p.behalten("Frau Halb");
  await seite.reload();
  assert.equal(await name.inputValue(), "Frau Halb");
  await knopf("Abbrechen").click();
  await knopf("Verwerfen").click();
  await p.behalten("Frau Halb", false);
  await seite.reload();
  await seite.getByText("Alle Kontakte").first().waitFor();
  assert.equal(await name.count(), 0);
});

test("half-written settings are still there after a look at another page, and after a new start", async () => {
  await ansicht("Einstellungen");
  await blatt("Signaturen");
  await knopf("Neue Signatur").click();
  await seite.getByRole("textbox", { name: "Signatur", exact: true }).click();
  await seite.keyboard.type("Viele Grüße aus Husum");
  await blatt("Abwesenheit");
  await seite.getByLabel("Automatische Antwort").nth(1).waitFor(); // both mailboxes
  await seite.getByLabel("Automatische Antwort").first().selectOption("An");
  const innen = seite.getByLabel("Antwort innerhalb der Firma");
  await innen.fill("Bin im Urlaub");
  // Colleagues would wait for an answer that was never switched on.
  await ansicht("Kalender");
  const frage = seite.getByRole("dialog", { name: "Abwesenheit speichern?" });
  await frage.getByText(p.gegenstellen.address).waitFor();
  await knopf("Weiter bearbeiten").click();
  assert.equal(await innen.inputValue(), "Bin im Urlaub");
  await p.behalten("im Urlaub");
  await p.behalten("aus Husum");
  await seite.reload();
  await ansicht("Einstellungen");
  await blatt("Signaturen");
  await seite.getByText("Viele Grüße aus Husum").waitFor();
  await ansicht("Kalender");
  await ansicht("Einstellungen");
  await seite.getByText("Viele Grüße aus Husum").waitFor();

  await seite.getByLabel("Name", { exact: true }).first().fill("Kurz");
  await knopf("Speichern").click();
  await knopf("Neue Signatur").waitFor();
  await seite.getByLabel("Firma", { exact: true }).fill("Nordlicht");
  await p.behalten("Nordlicht");
  await knopf("Als Signatur übernehmen").click();
  await knopf("Speichern").click();
  await knopf("Neue Signatur").waitFor();
  const offen = () => p.rufe("angefangenes", { anfang: "formular/felder signatur" });
  await bis(async () => !(await offen()).length, "nothing of what was saved is called unsaved");

  // What another device has changed meanwhile stays, unless it was changed here, too.
  await blatt("Abwesenheit");
  await bis(async () => (await innen.inputValue()) === "Bin im Urlaub");
  const konto = p.gegenstellen.address;
  const dort = () => p.rufe("abwesenheit", { konto });
  await p.rufe("abwesenheit_setzen", { konto, neu: { ...(await dort()), aussen: "<p>Von unterwegs</p>" } });
  await knopf("Speichern").first().click();
  await bis(async () => /im Urlaub/.test((await dort()).innen));
  assert.match((await dort()).aussen, /Von unterwegs/);
  await seite.getByText("Die Abwesenheit ist gespeichert.").waitFor({ state: "detached" });
});

test("single fields and ticks of settings wait for being saved, whatever is looked at and saved meanwhile", async () => {
  const felder = [
    ["Erweiterungen", "Adresse des Pakets"],
    ["Datenschutz und Protokoll", "Marke"],
    ["Ansicht", "Adresse des Dienstes"],
    ["Spamfilter", "Serveradresse"],
  ];
  const feld = (name) => seite.getByLabel(name, { exact: true });
  await ansicht("Einstellungen");
  for (const [wo, name] of felder) {
    await blatt(wo);
    await feld(name).fill("https://halb.example");
  }
  await blatt("MCP");
  const haken = (name) => seite.getByRole("checkbox", { name });
  await haken("Zugang für Agenten").waitFor();
  const rechte = seite.getByRole("checkbox");
  const erstes = rechte.nth(1);
  const vorher = await erstes.isChecked();
  await erstes.click();
  for (const [wo, name] of felder) {
    await blatt(wo);
    assert.equal(await feld(name).inputValue(), "https://halb.example", wo);
    await feld(name).fill("");
  }
  // Another window has saved something else.
  const { config } = await p.rufe("mcp_stand");
  await p.rufe("mcp_einstellen", { config: { ...config, automatisch: [] }, neuerSchluessel: false });
  await blatt("MCP");
  await haken("Zugang für Agenten").waitFor();
  assert.equal(await erstes.isChecked(), !vorher);
  await erstes.click();
  await bis(() => knopf("Speichern").isDisabled(), "nothing is left to be saved");
});

test("what is typed into a form while it is being saved stays in it", async () => {
  await ansicht("Einstellungen");
  await blatt("Abwesenheit");
  await seite.getByLabel("Automatische Antwort").nth(1).waitFor(); // both mailboxes
  await seite.getByLabel("Automatische Antwort").first().selectOption("An");
  const antwort = seite.getByLabel("Antwort innerhalb der Firma").first();
  await antwort.fill("Bis Montag");
  let weiter = await halteAuf(seite, "abwesenheit_setzen");
  await knopf("Speichern").first().click();
  await antwort.fill("Bis Dienstag");
  await weiter();
  await seite.getByText("Die Abwesenheit ist gespeichert.").waitFor();
  await bis(async () => (await p.rufe("abwesenheit")).innen.includes("Montag"));
  assert.equal(await antwort.inputValue(), "Bis Dienstag");
  assert.ok(await antwort.evaluate((e) => e === document.activeElement));
  await knopf("Änderungen verwerfen").click();

  await ansicht("Kontakte");
  await seite.keyboard.press("Control+n");
  const name = seite.getByLabel("Name", { exact: true });
  await name.fill("Frau Eilig");
  weiter = await halteAuf(seite, "kontakt_speichern");
  await knopf("Speichern").click();
  await seite.getByLabel("Firma").fill("Werft");
  await weiter();
  await seite.getByRole("form", { name: "Kontakt bearbeiten" }).waitFor();
  await knopf("Speichern").click();
  await name.waitFor({ state: "detached" });
  const da = (await p.rufe("kontakte")).filter((k) => k.name === "Frau Eilig").map((k) => k.firma);
  assert.deepEqual(da, ["Werft"]);

  // Whoever begins the next one at once is asked nothing, and keeps it.
  await seite.keyboard.press("Control+n");
  await name.fill("Herr Erster");
  weiter = await halteAuf(seite, "kontakt_speichern");
  await knopf("Speichern").click();
  await seite.keyboard.press("Control+n");
  await weiter();
  await bis(async () => (await name.inputValue()) === "");
  await name.fill("Herr Zweiter");
  await seite.getByRole("option", { name: "Herr Erster" }).waitFor();
  assert.equal(await name.inputValue(), "Herr Zweiter");
  await knopf("Abbrechen").click();
  await knopf("Verwerfen").click();
});

test("another contact or signature is opened only after a question about the one that is half written", async () => {
  const name = seite.getByLabel("Name", { exact: true }).first();
  const bleibt = async (worte) => {
    await knopf("Weiter bearbeiten").click();
    assert.equal(await name.inputValue(), worte);
    await knopf("Abbrechen").click();
    await knopf("Verwerfen").click();
  };
  await ansicht("Kontakte");
  await seite.keyboard.press("Control+n");
  await name.fill("Frau Halb");
  await seite.getByRole("option").first().click({ button: "right" });
  await seite.getByRole("menuitem", { name: "Bearbeiten" }).click();
  await bleibt("Frau Halb");

  await ansicht("Einstellungen");
  await blatt("Signaturen");
  await knopf("Bearbeiten").first().click();
  await name.fill("Halber Gruß");
  await knopf("Bearbeiten").first().click();
  await bleibt("Halber Gruß");
});

test("a category joins those that the message has by now", async () => {
  const n = (await p.rufe("messages", { anzahl: 100 })).find((m) => m.subject.startsWith("Sommerfest"));
  await ansicht("E-Mail");
  await seite.locator(".qd-zeile", { hasText: n.subject }).first().click({ button: "right" });
  await seite.getByRole("menuitem", { name: /^Kategorien/ }).click();
  const neue = seite.getByLabel("Neue Kategorie");
  await neue.waitFor();
  await p.rufe("kategorien_setzen", { id: n.id, kategorien: ["Vom Telefon"] });
  await neue.fill("Von hier");
  await knopf("Fertig").click();
  const da = async () => (await p.rufe("message", { id: n.id })).kategorien.join();
  await bis(async () => (await da()) === "Vom Telefon,Von hier");
});

test("hits of a search are deleted as fast as somebody presses the key", async () => {
  await ansicht("E-Mail");
  await seite.keyboard.press("Control+f");
  await seite.keyboard.type("Rostock");
  const treffer = seite.getByRole("listbox", { name: "Treffer" }).getByRole("option");
  await treffer.nth(2).waitFor();
  const vorher = await treffer.count();
  const weiter = await halteAuf(seite, "message");
  await treffer.first().click();
  for (let i = 0; i < 3; ++i) await seite.keyboard.press("Delete");
  await bis(async () => (await treffer.count()) === vorher - 3);
  await weiter();
  await seite.keyboard.press("Escape");
});

test("a found message is answered by its key, also when the search is over and it lies in another folder", async () => {
  await seite.getByRole("treeitem", { name: "Gesendete Elemente" }).first().click();
  await seite.keyboard.press("Control+f");
  await seite.keyboard.type("Rostock");
  await seite
    .getByRole("listbox", { name: "Treffer" })
    .getByRole("option", { name: "Posteingang" })
    .first()
    .click();
  await seite.locator(".qd-nachrichtkopf h1").waitFor();
  await seite.keyboard.press("Escape");
  await seite.getByRole("listbox", { name: /Gesendete Elemente/ }).waitFor();
  await (await p.neuesFenster(() => seite.keyboard.press("Control+r"))).close();
});

test("a shorter retention asks with the number before it deletes anything here", async () => {
  await ansicht("Einstellungen");
  await blatt("Konten");
  // The mail here is younger than a month.
  await seite.route("**/aufbewahrung_loescht*", (r) => r.fulfill({ json: 3000 }));
  const behalten = seite.getByLabel("Behalten");
  await behalten.selectOption("30 Tage");
  const frage = seite.getByRole("dialog", { name: "3.000 Nachrichten auf diesem Rechner löschen?" });
  await knopf("Abbrechen", frage).click();
  assert.equal(await p.rufe("aufbewahrung"), 0);
  await behalten.selectOption("30 Tage");
  await knopf("Hier löschen").click();
  await frage.waitFor({ state: "detached" });
  await bis(async () => (await p.rufe("aufbewahrung")) === 30);
});

test("a contact whose mailbox was removed meanwhile goes to one that is still there", async () => {
  const [hier, fort] = (await p.rufe("konten")).map((k) => k.adresse);
  await ansicht("Kontakte");
  await seite.keyboard.press("Control+n");
  const name = seite.getByLabel("Name", { exact: true });
  await name.fill("Heimatlos");
  const buch = seite.getByLabel("Adressbuch", { exact: true });
  await buch.selectOption(await buch.locator("option", { hasText: fort }).first().innerText());
  await p.behalten("Heimatlos");
  await p.rufe("konto_entfernen", { adresse: fort });
  const weiter = await halteAuf(seite, "konten");
  await seite.reload();
  assert.equal(await name.inputValue(), "Heimatlos");
  await knopf("Speichern").click(); // before the page knows which mailboxes there are
  await weiter();
  await name.waitFor({ state: "detached" });
  assert.ok((await p.rufe("kontakte", { konto: hier })).some((k) => k.name === "Heimatlos"));
});
