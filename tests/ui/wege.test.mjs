// The roads that people use every day, from connecting a mailbox to sending, in the real pages.
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, afterEach, before, test } from "node:test";
import { angeboteBleiben, bis, starteProgramm } from "./programm.mjs";

let p, seite;

before(async () => {
  p = await starteProgramm();
  seite = await p.oeffneHauptfenster();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const zeile = (text) => seite.locator(".qd-zeile", { hasText: text }).first();
const ordner = (name) => seite.getByRole("treeitem", { name: new RegExp(`^${name}`) }).first();

/** A message that is new in the inbox and shown there. */
async function bekommt(subject, inhalt = {}) {
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "jonas.weidner@fremd.example",
    name: "Jonas Weidner",
    subject,
    text: "Guten Tag.",
    ...inhalt,
  });
  await seite.getByRole("button", { name: "Abgleichen" }).click();
  await zeile(subject).waitFor();
}

const gesendet = (betreff) =>
  bis(async () => {
    const da = (await p.steuere("sent")).filter((m) => m.subject === betreff);
    return da.length && da;
  }, betreff);

test("connecting a mailbox brings its mail", async () => {
  const { ews, address, password } = p.gegenstellen;
  await seite.getByRole("tab", { name: /Exchange/ }).click();
  await seite.getByLabel("Server").fill(ews);
  await seite.getByLabel("Adresse").fill(address);
  await seite.getByLabel("Benutzer").fill(address);
  await seite.getByLabel("Kennwort").fill("falsch");
  await seite.getByRole("button", { name: "Verbinden", exact: true }).click();
  await seite.getByRole("alert").or(seite.locator(".qd-fehlertext")).first().waitFor();

  await seite.getByLabel("Kennwort").fill(password);
  await seite.getByRole("button", { name: "Noch einmal versuchen" }).click();
  await seite.getByRole("listbox", { name: /Posteingang/ }).waitFor();
  await bis(async () => (await seite.locator(".qd-zeile").count()) > 5);
});

test("reading a message marks it as read, here and at the provider", async () => {
  await bekommt("Lies mich", { text: "Der ganze Text steht hier." });
  assert.match(await zeile("Lies mich").innerHTML(), /qd-ungelesen/);
  await zeile("Lies mich").click();
  await seite.getByText("Der ganze Text steht hier.").last().waitFor();
  await seite.waitForFunction(() => !document.querySelector(".qd-zeile.qd-an .qd-ungelesen"));
  await seite.keyboard.press("ArrowDown");
  await seite.waitForFunction(
    () => !document.querySelector(".qd-nachrichtkopf h1")?.textContent.includes("Lies mich"),
  );
});

test("a search finds words in the text and leads to the message", async () => {
  await bekommt("Ohne das Wort im Betreff", {
    text: "Die Quittenmarmelade ist fertig.",
  });
  await seite.keyboard.press("Control+f");
  // The index is built in the background.
  const treffer = seite
    .getByRole("listbox", { name: "Treffer" })
    .locator(".qd-zeile", { hasText: "Ohne das Wort" });
  await bis(async () => {
    await seite.getByPlaceholder("Nachrichten suchen").fill("");
    await seite.getByPlaceholder("Nachrichten suchen").fill("Quittenmarmelade");
    return treffer.waitFor({ timeout: 3000 }).then(
      () => true,
      () => false,
    );
  });
  assert.equal(await treffer.locator("mark").first().textContent(), "Quittenmarmelade");
  await treffer.click();
  await seite.locator(".qd-nachrichtkopf h1", { hasText: "Ohne das Wort" }).waitFor();
  await seite.keyboard.press("Escape");
  await seite.getByRole("listbox", { name: /Posteingang/ }).waitFor();
});

test("a new message goes out once, with its attachment and its picture", async () => {
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("Betreff").fill("Grüße aus Köln");
  await brief.getByLabel("An", { exact: true }).fill("niemand");
  await brief.keyboard.press("Control+Enter");
  const klage = brief.getByText("„niemand“ ist keine E-Mail-Adresse.");
  await klage.waitFor();
  await brief.getByRole("button", { name: "niemand entfernen" }).click();
  await klage.waitFor({ state: "detached" });
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.keyboard.press("Tab");
  await brief.keyboard.press("Tab");
  await brief.keyboard.type("Hallo Eva,");
  await brief.keyboard.press("Enter");
  await brief.keyboard.press("Control+b");
  await brief.keyboard.type("wichtig");
  const png = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "base64",
  );
  writeFileSync(join(process.env.HOME, "Plan Süd.txt"), "Plan");
  await brief.getByRole("button", { name: "Anhängen" }).click();
  await brief.getByRole("dialog").getByText("Plan Süd.txt").dblclick();
  await brief.getByRole("region", { name: "Anhänge" }).getByText("Plan Süd.txt").waitFor();
  await brief
    .locator("input[type=file]")
    .setInputFiles({ name: "punkt.png", mimeType: "image/png", buffer: png });
  await brief.locator(".qd-schreibfeld-text img[alt='punkt.png']").waitFor();
  await brief.keyboard.press("Control+Enter");

  const [mail, ...weitere] = await gesendet("Grüße aus Köln");
  assert.deepEqual(mail.recipients, ["eva@fremd.example"]);
  assert.match(mail.mime, new RegExp(Buffer.from("Plan").toString("base64")));
  assert.match(mail.mime, /Content-ID/i);
  assert.equal(weitere.length, 0);
  // The message can be out before its window has closed.
  const zu = async () => (await p.ereignisse()).some((e) => e.art === "fenster_zu");
  await bis(zu);
  assert.deepEqual(await p.rufe("angefangenes", { anfang: "brief/" }), []);
  await brief.close();
});

test("files of 40 MB go out in small pieces", async () => {
  const mb = 1 << 20;
  writeFileSync(join(process.env.HOME, "Aufnahme.wav"), Buffer.alloc(20 * mb, "a"));
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  const anfragen = [];
  brief.on("request", (a) => anfragen.push(a.postDataBuffer()?.length ?? 0));
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.getByLabel("Betreff").fill("Aufnahmen");
  await brief.getByRole("button", { name: "Anhängen" }).click();
  await brief.getByRole("dialog").getByText("Aufnahme.wav").dblclick();
  await brief.locator(".qd-brief").evaluate((ziel, bytes) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([new Uint8Array(bytes)], "Abgelegt.bin"));
    ziel.dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer }));
  }, 20 * mb);
  const anhaenge = brief.getByRole("region", { name: "Anhänge" });
  await anhaenge.getByText("20 MB").nth(1).waitFor();
  // The dialogue for the files has given the focus back.
  await brief.keyboard.press("Control+Enter");
  const [mail] = await gesendet("Aufnahmen");
  assert.ok(mail.size > 40 * mb * (4 / 3));

  // In one piece, these files stopped the window for seconds.
  assert.ok(Math.max(...anfragen) < 2 * mb);
  await brief.close();
});

test("an answer quotes the message and marks it as answered", async () => {
  await bekommt("Frage zum Vertrag", {
    html: "<style>b{color:red}</style><p>Geht das <b>bis Freitag</b>?</p>",
  });
  await zeile("Frage zum Vertrag").click();
  await seite.locator(".qd-nachrichtkopf h1", { hasText: "Frage zum Vertrag" }).waitFor();
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+r"), { bereit: true });
  await brief.locator(".qd-insel-zitat b", { hasText: "bis Freitag" }).waitFor();
  assert.equal(await brief.getByLabel("Betreff").inputValue(), "AW: Frage zum Vertrag");
  await brief.keyboard.type("Ja, das geht.");
  await brief.locator("p", { hasText: "Ja, das geht." }).waitFor();
  await brief.getByRole("button", { name: "Senden" }).click();
  const [mail] = await gesendet("AW: Frage zum Vertrag");
  assert.deepEqual(mail.recipients, ["jonas.weidner@fremd.example"]);
  await zeile("Frage zum Vertrag").getByLabel("Beantwortet").waitFor();
  await brief.close();
});

test("what the server refuses waits in the outbox and goes out once", async () => {
  await p.steuere("faults", {
    kind: "refuse",
    match: "CreateItem",
    status: 500,
    times: -1,
  });
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.getByLabel("Betreff").fill("Mit Geduld");
  await brief.keyboard.press("Control+Enter");
  await seite.getByRole("button", { name: /Postausgang/ }).click();
  await seite.locator(".qd-postausgang li", { hasText: "Mit Geduld" }).locator(".qd-fehlertext").waitFor();

  await p.steuere("faults", undefined, "DELETE");
  // The answer to the next attempt gets lost on its way: the message must not go out again.
  await p.steuere("faults", { kind: "lose", match: "SendItem" });
  const senden = seite.getByRole("button", { name: "Jetzt senden" });
  await senden.click();
  await gesendet("Mit Geduld");
  // The program tries again by itself, too.
  await bis(async () => {
    if (await seite.getByText("Hier wartet nichts.").count()) return true;
    await senden.click({ timeout: 2000 }).catch(() => undefined);
    return false;
  });
  assert.equal((await gesendet("Mit Geduld")).length, 1);
  await brief.close();
  await ordner("Posteingang").click();
});

test("whoever discards what waits in the outbox hears before what is lost with it", async () => {
  await p.steuere("faults", { kind: "hang_up", match: "CreateItem", times: -1 });
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.getByLabel("Betreff").fill("Noch im Zug");
  await brief.keyboard.press("Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await seite.getByRole("button", { name: /Postausgang/ }).click();
  const fragtVorher = async (auftrag, verlust) => {
    const zeile = seite.locator(".qd-postausgang li", { hasText: auftrag });
    await zeile.getByRole("button", { name: "Verwerfen …" }).click();
    await seite.getByRole("dialog").getByText(verlust).waitFor();
    await seite.getByRole("button", { name: "Abbrechen" }).click();
  };
  await fragtVorher("Entwurf ablegen", /liegt noch nicht beim Anbieter und ist danach weg/);
  await brief.keyboard.press("Control+Enter");
  await fragtVorher("an eva@fremd.example", /wird nicht gesendet und ist danach weg/);
  await p.steuere("faults", undefined, "DELETE");
  assert.equal((await gesendet("Noch im Zug")).length, 1);
  await brief.close();
  await ordner("Posteingang").click();
});

test("a draft is saved, found again, finished and gone", async () => {
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.getByLabel("Betreff").fill("Später fertig");
  await brief.getByLabel("Betreff").press("Enter");
  await brief.keyboard.type("Erster Teil ");
  await brief.keyboard.press("Escape");
  await brief.getByRole("button", { name: "Speichern", exact: true }).click();
  await brief.keyboard.press("Control+s");
  await brief.keyboard.press("Control+Enter");
  await seite.getByText("Der Entwurf ist gespeichert.").waitFor();
  await brief.close();

  await ordner("Entwürfe").click();
  await seite.getByRole("button", { name: "Abgleichen" }).click();
  await zeile("Später fertig").waitFor();
  assert.equal(await seite.locator(".qd-zeile", { hasText: "Später fertig" }).count(), 1);
  const weiter = await p.neuesFenster(() => zeile("Später fertig").dblclick());
  await weiter.getByText("Erster Teil").click();
  await p.ereignisse();
  await zeile("Später fertig").dblclick();
  const da = await bis(async () => (await p.ereignisse()).find((e) => /offen|vorn/.test(e.art)));
  assert.equal(da.art, "fenster_vorn");
  await weiter.keyboard.press("End");
  await weiter.keyboard.type("und der Rest");
  // It still lies where it was begun.
  const anderes = (await p.rufe("konten")).find((k) => k.adresse !== p.gegenstellen.address).adresse;
  await weiter.getByLabel("Von", { exact: true }).selectOption(anderes);
  // The button waits until the program knows whether the draft has attachments. The key would only say so.
  await weiter.getByRole("button", { name: "Senden", exact: true }).click();
  const [mail] = await gesendet("Später fertig");
  assert.equal(mail.from, anderes);
  assert.match(mail.mime, /Erster Teil\sund der Rest/);
  assert.deepEqual(mail.recipients, ["eva@fremd.example"]);
  await zeile("Später fertig").waitFor({ state: "detached" });
  await weiter.close();
  await ordner("Posteingang").click();
});

test("the reading pane goes on with the newest version of a draft, and with none that was sent", async () => {
  const neu = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await neu.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await neu.getByLabel("Betreff").fill("Angebot Halle 3");
  await neu.getByLabel("Betreff").press("Enter");
  await neu.keyboard.type("Erste Fassung");
  await neu.keyboard.press("Control+s");
  await neu.getByText("Der Entwurf ist gespeichert.").waitFor();
  await neu.close();

  await ordner("Entwürfe").click();
  await zeile("Angebot Halle 3").click();
  const weiterschreiben = seite.getByRole("button", { name: "Weiterschreiben" });
  const weiter = await p.neuesFenster(() => weiterschreiben.click());
  await weiter.getByText("Erste Fassung").click();
  await weiter.keyboard.press("Control+a");
  await weiter.keyboard.type("Zweite Fassung");
  await weiter.keyboard.press("Control+s");
  await seite.frameLocator(".qd-lesen iframe").getByText("Zweite Fassung").waitFor();
  await weiter.close();

  const letztes = await p.neuesFenster(() => weiterschreiben.click());
  await letztes.getByText("Zweite Fassung").waitFor();
  await letztes.getByRole("button", { name: "Fenster schließen, der Entwurf bleibt" }).waitFor();
  await letztes.getByRole("button", { name: "Senden", exact: true }).click();
  const [mail, ...weitere] = await gesendet("Angebot Halle 3");
  assert.match(mail.mime, /Zweite Fassung/);
  assert.equal(weitere.length, 0);
  await weiterschreiben.waitFor({ state: "detached" });
  await zeile("Angebot Halle 3").waitFor({ state: "detached" });
  await letztes.close();
  await ordner("Posteingang").click();
});

test("a draft that another device has written in meanwhile is sent only after a question", async () => {
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  await brief.getByLabel("Betreff").fill("Treffen um neun");
  await brief.keyboard.press("Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await bis(async () => (await p.rufe("postausgang")).length === 0, "the provider has the draft");
  const { address: mailbox } = p.gegenstellen;
  await p.steuere("device", { mailbox, item: "Treffen um neun", do: "rename", title: "Treffen um zehn" });
  const senden = brief.getByRole("button", { name: "Senden", exact: true });
  await senden.click();
  await brief.getByText(/inzwischen auch woanders geändert/).waitFor();
  await brief.getByRole("button", { name: "Zurück" }).click();
  assert.deepEqual(await p.rufe("postausgang"), []);
  await senden.click();
  await brief.getByRole("dialog").getByRole("button", { name: "Senden" }).click();
  assert.equal((await gesendet("Treffen um neun")).length, 1);
  await ordner("Entwürfe").click();
  await zeile("Treffen um zehn").waitFor();
  await brief.close();
  await ordner("Posteingang").click();
});

test("a forwarded message takes its attachments along", async () => {
  const mit = seite.locator(".qd-zeile", { has: seite.getByLabel("Mit Anhang") }).first();
  await mit.click();
  const name = await seite.locator(".qd-anhang span").first().textContent();
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+Shift+F"));
  await brief.getByLabel("An", { exact: true }).fill("eva@fremd.example");
  const betreff = await brief.getByLabel("Betreff").inputValue();
  assert.match(betreff, /^WG: /);
  const kopf = await brief.getByText("Weitergeleitete Nachricht").innerText();
  assert.match(kopf, /\nVon: .*@.*\nAn: .*@.*\nDatum: \d\d\.\d\d\.\d{4} um \d\d:\d\d\nBetreff: ./);
  // Whoever saves it has them in the letter, and once.
  await brief.locator(".qd-anlage:not(.qd-holt)").first().waitFor();
  const anlagen = await brief.locator(".qd-anlage").count();
  await brief.keyboard.press("Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  assert.equal(await brief.locator(".qd-anlage").count(), anlagen);
  await brief.getByRole("button", { name: "Senden" }).click();
  const [mail] = await gesendet(betreff);
  assert.ok(mail.mime.includes(name) || mail.mime.includes(Buffer.from(name).toString("base64")));
  await brief.close();
});

test("a text whose window was closed is offered again", async () => {
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await brief.getByLabel("Betreff").fill("Angefangen");
  await brief.getByLabel("Text der Nachricht").click();
  await brief.keyboard.type("Halber Satz");
  // A file that is still on its way then is asked for: nothing goes out without it.
  await brief.route("**/anlage_anfuegen*", () => undefined);
  await brief.locator(".qd-brief").evaluate((ziel) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(["Plan"], "Unterwegs.txt"));
    ziel.dispatchEvent(new DragEvent("drop", { bubbles: true, cancelable: true, dataTransfer }));
  });
  await brief.getByText("wird angehängt").waitFor();
  await brief.close({ runBeforeUnload: true });
  await seite.getByText("Nicht gesendeter Entwurf: Angefangen").waitFor();
  const weiter = await p.neuesFenster(() => seite.getByRole("button", { name: "Weiterschreiben" }).click());
  await weiter.getByText("Halber Satz").waitFor();
  await weiter.getByText("Unterwegs.txt").waitFor();
  const senden = weiter.getByRole("button", { name: "Senden" });
  assert.ok(await senden.isDisabled());
  await weiter.getByRole("button", { name: "Aus der Liste nehmen" }).click();
  await weiter.getByText("Unterwegs.txt").waitFor({ state: "hidden" });
  assert.ok(await senden.isEnabled());
  await weiter.keyboard.press("Escape");
  await weiter.getByRole("button", { name: "Verwerfen", exact: true }).click();
  await p.behalten("Halber Satz", false);
  await weiter.close();
});

test("a deleted message comes back, before and after the provider has heard of it", async () => {
  await angeboteBleiben(seite);
  for (const [betreff, weiss] of [
    ["Versehen eins", false],
    ["Versehen zwei", true],
  ]) {
    await bekommt(betreff);
    await zeile(betreff).click();
    await seite.keyboard.press("Delete");
    await zeile(betreff).waitFor({ state: "detached" });
    const zurueck = seite.getByRole("button", { name: "Rückgängig" }).last();
    await zurueck.waitFor(); // its job is in the outbox
    if (weiss) await bis(async () => !(await p.rufe("postausgang")).length);
    await zurueck.click();
    await zeile(betreff).waitFor();
    // It is open again, and the keys are for it: whoever changes their mind once more deletes it at once.
    await bis(async () => !(await p.rufe("postausgang")).length);
    await seite.locator(".qd-zeile[aria-selected=true]", { hasText: betreff }).waitFor();
  }
});

test("a message that nobody has read is still unread when its deletion is taken back", async () => {
  await bekommt("Ungelesen zurück");
  await zeile("Ungelesen zurück").click({ button: "right" });
  await seite.getByRole("menuitem", { name: "Löschen" }).click();
  await zeile("Ungelesen zurück").waitFor({ state: "detached" });
  await seite.getByRole("button", { name: "Rückgängig" }).last().click();
  await zeile("Ungelesen zurück").waitFor();
  await bis(async () => !(await p.rufe("postausgang")).length); // whatever would mark it has gone out
  await zeile("Ungelesen zurück").getByText("Ungelesen:").waitFor({ state: "attached" });
});

test("clearing the inbox by keyboard never loses the place", async () => {
  for (const betreff of ["Dritte", "Zweite", "Erste"]) await bekommt(`${betreff} zum Aufräumen`);
  const offen = (text) => seite.locator(".qd-nachrichtkopf h1", { hasText: text }).waitFor();
  await zeile("Erste zum").click();
  await offen("Erste zum");
  const geloescht = [];
  await seite.route("**/aufruf/loeschen*", (weg) => geloescht.push(weg));
  // The button goes with its message, and the focus with the button.
  await seite.getByRole("button", { name: "Löschen" }).click();
  await offen("Zweite zum");
  await seite.keyboard.press("Delete");
  await offen("Dritte zum");
  await seite.keyboard.press("Control+z");
  // The program answers only now, and the later one first: still that one is meant.
  await bis(() => geloescht.length === 2);
  for (const weg of geloescht.reverse()) await weg.fulfill({ response: await weg.fetch() });
  await seite.unroute("**/aufruf/loeschen*");
  await zeile("Zweite zum").waitFor();
  assert.equal(await zeile("Erste zum").count(), 0);
  await seite.keyboard.press("Control+z");
  await zeile("Erste zum").waitFor();
});

test("the bar that offers to take a deletion back doesn't hide the message that is open then", async () => {
  const leiste = seite.locator(".qd-rueckgaengig");
  await leiste.waitFor({ state: "detached" });
  const liste = seite.locator(".qd-mail-liste .qd-liste");
  // The lowest that can be seen: below it there may be the heading of a day.
  const { x, y } = await liste.evaluate((e) => {
    const ende = e.getBoundingClientRect().bottom;
    const zeilen = [...e.querySelectorAll("[role=option]")].map((z) => z.getBoundingClientRect());
    const unterste = zeilen.filter((z) => z.top < ende - 4).sort((a, b) => b.top - a.top)[0];
    return { x: unterste.x + 150, y: Math.min(unterste.bottom, ende) - 4 };
  });
  await seite.mouse.click(x, y);
  await seite.keyboard.press("Delete");
  await leiste.waitFor();
  const unten = (e) => Math.round(e.getBoundingClientRect().bottom);
  await bis(
    async () => (await liste.locator(".qd-an").evaluate(unten)) <= (await liste.evaluate(unten)),
    "the open message is in view",
  );
});

test("what was in an emptied folder isn't offered back", async () => {
  await angeboteBleiben(seite);
  await seite.locator(".qd-mail-liste .qd-zeile[role=option]").first().click();
  await seite.keyboard.press("Delete");
  await seite.locator(".qd-rueckgaengig").waitFor();
  await ordner("Gelöschte Elemente").click({ button: "right" });
  await seite.getByRole("menuitem", { name: "Leeren …" }).click();
  await seite.getByRole("button", { name: "Endgültig löschen" }).click();
  await seite.locator(".qd-rueckgaengig").waitFor({ state: "detached" });
});

test("a window that opens while another one closes keeps its text", async () => {
  const erster = await p.neuesFenster(() => seite.keyboard.press("Control+n"));
  await erster.getByLabel("Betreff").fill("Weg damit");
  await erster.close({ runBeforeUnload: true });
  await seite.locator("body").dispatchEvent("pointerdown"); // this browser leaves every window the keyboard
  const zweiter = await p.neuesFenster(async () => {
    await seite.keyboard.press("Control+n");
    // A slow machine: the main window has long looked for texts without a window.
    await seite.getByText("Nicht gesendeter Entwurf: Weg damit").waitFor();
    await seite.waitForTimeout(500);
  });
  await zweiter.getByLabel("Betreff").waitFor();
  await zweiter.close();
  await seite.getByRole("button", { name: "Verwerfen" }).click();
});
