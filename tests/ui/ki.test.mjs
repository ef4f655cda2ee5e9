// A language model, from setting it up to what it does for mail, in the real pages.
import assert from "node:assert/strict";
import { createServer } from "node:http";
import { pipeline } from "node:stream/promises";
import { after, afterEach, before, test } from "node:test";
import { bis, druecktUm, istBereit, starteProgramm } from "./programm.mjs";

let p, seite;

before(async () => {
  p = await starteProgramm({ nachrichten: 40 });
  await p.verbinde();
  const { seite: fenster, zeile } = await p.oeffneMitMail(
    "Lieferung der Winden",
    "Guten Tag,\n\nwir haben 14 Winden bestellt. Können Sie uns bis Freitag den Termin bestätigen?\n\n" +
      "Am Dienstag um 10 Uhr wäre jemand hier, <b>immer</b>.\n\nMit freundlichen Grüßen\nJonas Weidner\n" +
      "Weidner Hebetechnik GmbH\nTel. 040 555 0199",
  );
  seite = fenster;
  await zeile.click();
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const hilfe = () => seite.getByRole("region", { name: "Assistent" });
const fordere = (name) => hilfe().getByRole("button", { name }).click();

test("without a model there is one place that offers it", async () => {
  assert.equal(await hilfe().count(), 0);
  await seite.getByRole("button", { name: "Einstellungen" }).click();
  await seite.getByRole("button", { name: "KI", exact: true }).click();
  await seite.getByLabel("Adresse").fill(p.gegenstellen.model);
  await seite.getByLabel("Modell", { exact: true }).fill("Probemodell");
  await seite
    .getByText(/^\d+ Nachrichten aus deinem Posteingang und jede neue gehen dann ohne dein Zutun/)
    .waitFor();
  // Who looks something up on another page goes on where he was, and the key stays in the window.
  const schluessel = seite.getByLabel("Schlüssel", { exact: true });
  await schluessel.fill("sk-halb-getippt");
  await seite.getByRole("button", { name: "Ansicht", exact: true }).click();
  await schluessel.waitFor({ state: "detached" });
  await seite.getByRole("button", { name: "KI", exact: true }).click();
  assert.equal(await schluessel.inputValue(), "sk-halb-getippt");
  await seite.waitForTimeout(1000); // now the other fields are kept
  assert.doesNotMatch(JSON.stringify(await p.rufe("angefangenes", { anfang: "" })), /sk-halb/);
  await seite.getByRole("button", { name: "Prüfen und speichern" }).click();
  await seite.getByText("Das Modell antwortet und ist eingerichtet.").waitFor();
  assert.equal(await schluessel.inputValue(), "");
  await seite.getByLabel("Einbettungsmodell").fill("Probemodell");
  await seite.getByRole("button", { name: "Prüfen und speichern" }).last().click();
  await seite.getByText("Die Suche nach Bedeutung ist eingerichtet.").waitFor();
});

test("a service that the user has given up isn't set up after all", async () => {
  const { model } = p.gegenstellen;
  // It answers all questions, and tells last and late what it can hold.
  let gefragt, aufgegeben;
  const letzte = new Promise((da) => (gefragt = da));
  const ende = new Promise((da) => (aufgegeben = da));
  const dienst = createServer(async (anfrage, antwort) => {
    if (anfrage.url.endsWith("/models")) {
      antwort.on("close", aufgegeben);
      return gefragt();
    }
    const teile = await anfrage.toArray();
    const { headers, body } = await fetch(new URL(anfrage.url, model), {
      method: "POST",
      body: Buffer.concat(teile),
    });
    antwort.setHeader("Content-Type", headers.get("Content-Type"));
    await pipeline(body, antwort);
  });
  await new Promise((da) => dienst.listen(0, "127.0.0.1", da));
  const adresse = seite.getByLabel("Adresse");
  await adresse.fill(`http://127.0.0.1:${dienst.address().port}${new URL(model).pathname}`);
  await adresse.press("End"); // who types between two clicks means both, also in the same place
  await seite.getByRole("button", { name: "Prüfen und speichern" }).first().click();
  await letzte;
  await seite.getByRole("button", { name: "Abbrechen" }).click();
  await ende;
  await seite.waitForTimeout(500); // now it would be stored
  assert.equal((await p.rufe("modell_lesen")).url, model);
  await adresse.fill(model);
  dienst.closeAllConnections();
  dienst.close();
});

test("a message is summed up, and its text stays text", async () => {
  await seite.getByRole("button", { name: /^E-Mail/ }).click();
  await hilfe().getByText("Antwort erwartet").waitFor();
  await hilfe().getByText("Können Sie uns bis Freitag den Termin bestätigen?").waitFor();
  await hilfe().getByText("<b>immer</b>").waitFor();
  const zeile = seite.locator(".qd-zeile", { hasText: "Lieferung der Winden" }).first();
  await zeile.getByText("Antwort erwartet").waitFor();
});

test("the message stays where it is while its summary arrives", async () => {
  const tempo = (pace) =>
    fetch(new URL("/_control/model", p.gegenstellen.model), {
      method: "POST",
      body: JSON.stringify({ pace }),
    });
  await tempo(500); // so slow that it is still under way when the message is open; it begins by itself
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "jonas.weidner@fremd.example",
    name: "Jonas Weidner",
    subject: "Seilwinde 7",
    text: "Guten Tag,\n\nwir brauchen bis Freitag eine Zusage. Können Sie den Termin halten?\n\nJonas Weidner",
  });
  await seite.getByRole("button", { name: "Abgleichen" }).click();
  await seite.locator(".qd-zeile", { hasText: "Seilwinde 7" }).first().click();
  await seite.getByRole("heading", { name: "Seilwinde 7" }).waitFor();
  await hilfe().getByRole("status").waitFor();
  const ort = async () => (await seite.locator(".qd-lesen-inhalt").boundingBox()).y;
  const vorher = await ort();
  await hilfe().getByText("Antwort erwartet").waitFor();
  assert.equal(await ort(), vorher);
  await tempo(0);
  await seite.locator(".qd-zeile", { hasText: "Lieferung der Winden" }).first().click();
  await hilfe().getByText("<b>immer</b>").waitFor();
});

test("from a decision to an answer in the compose window", async () => {
  const gross = seite.viewportSize();
  await seite.setViewportSize({ width: 1100, height: 600 });
  await fordere("Antwort vorbereiten");
  await seite.getByRole("radio", { name: /Werde ich umsetzen/ }).click();
  await seite.getByLabel("Das soll noch hinein").fill("Der Termin ist am Donnerstag.");
  await fordere("Antwort schreiben");
  const uebernehmen = hilfe().getByRole("button", {
    name: "In Antwort übernehmen",
  });
  await uebernehmen.waitFor();
  // The answer comes into view by itself.
  await bis(async () => {
    const { y, height } = await uebernehmen.boundingBox();
    return y > 0 && y + height <= 600;
  });
  await seite.setViewportSize(gross);
  const html = "<p>Mit freundlichen Grüßen</p><p>Anna Berg</p>";
  await p.rufe("signaturen_setzen", { liste: [{ name: "Kurz", html, standardAntwort: true }] });
  const brief = await p.neuesFenster(() => uebernehmen.click());
  const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
  await text.getByText("Der Termin ist am Donnerstag.").waitFor();
  // The closing stands once.
  const eigenes = (await text.innerText()).split(/Am .* schrieb/)[0].replace(/\s+/g, " ");
  assert.match(eigenes, /\. Mit freundlichen Grüßen Anna Berg $/);
  await p.rufe("signaturen_setzen", { liste: [] });

  // What was marked is corrected, wherever the cursor is by then. The rest stays.
  await text.press("Control+Home");
  await brief.keyboard.type("Das ist Standart.\n");
  await text.getByText("Das ist Standart.").click({ clickCount: 3 });
  await brief.getByRole("button", { name: /Schreibhilfe/ }).click();
  await brief.getByRole("menuitem", { name: "Rechtschreibung berichtigen" }).click();
  await brief.getByRole("button", { name: "Übernehmen" }).waitFor();
  await text.getByText("Guten Tag Jonas").click();
  await brief.getByRole("button", { name: "Übernehmen" }).click();
  await text.getByText("Das ist Standard.").waitFor();
  assert.match(await text.innerText(), /Der Termin ist am Donnerstag\.[^]*schrieb Jonas Weidner/);

  // A subject that was typed meanwhile isn't lost unasked.
  const betreff = brief.getByLabel("Betreff", { exact: true });
  await brief.getByRole("button", { name: /Schreibhilfe/ }).click();
  await brief.getByRole("menuitem", { name: "Betreff vorschlagen" }).click();
  await brief.getByRole("button", { name: "Übernehmen" }).waitFor();
  await betreff.fill("Selbst geschrieben");
  for (const [antwort, bleibt, um] of [
    ["Abbrechen", true, 1e6],
    ["Ersetzen", false, 2e6],
  ]) {
    await druecktUm(brief, um); // at once it would only be the second half of the first press
    await brief.getByRole("button", { name: "Übernehmen" }).click();
    const frage = brief.getByRole("dialog", { name: "Trotzdem ersetzen?" });
    await frage.getByRole("button", { name: antwort }).click();
    await frage.waitFor({ state: "detached" });
    await bis(async () => ((await betreff.inputValue()) === "Selbst geschrieben") === bleibt);
  }
  // Saved, it is a draft, and whoever takes the answer over again goes on with that.
  await brief.keyboard.press("Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await brief.close();
  const weiter = await p.neuesFenster(() => uebernehmen.click());
  await weiter.getByText("Das ist Standard.").waitFor();
  await weiter.close();
});

test("tasks, contacts and dates go where they belong", async () => {
  await fordere("Aufgaben");
  await hilfe().getByRole("button", { name: "Übernehmen" }).first().click();
  await hilfe().getByText("Eingetragen").waitFor();
  await fordere("Mehr");
  await seite.getByRole("menuitem", { name: "Kontakt aus Signatur" }).click();
  await hilfe().getByText("040 555 0199").waitFor();
  const uebernehmen = hilfe().getByRole("button", { name: "Übernehmen" });
  await uebernehmen.scrollIntoViewIfNeeded();
  await istBereit(uebernehmen);
  await uebernehmen.click();
  await hilfe().getByText("Neuer Kontakt angelegt.").waitFor();
  await fordere("Termin");
  await hilfe().getByRole("button", { name: "Di 10:00–11:00" }).click();
  await seite.getByRole("dialog").waitFor();
  await seite.keyboard.press("Escape");
});

test("an answer is seen while it grows, and leaving it ends the call", async () => {
  const adresse = new URL("/_control/model", p.gegenstellen.model);
  const tempo = (pace) => fetch(adresse, { method: "POST", body: JSON.stringify({ pace }) });
  const kosten = () => p.rufe("verbrauch", { abMs: 0 });
  const bisher = await kosten();
  await tempo(400); // half a minute for the whole answer
  await fordere("Antwort vorbereiten");
  await hilfe().getByText("Du bestätigst").waitFor();
  await hilfe().getByRole("button", { name: "Abbrechen" }).click();
  await hilfe().getByRole("status").first().waitFor({ state: "detached" });

  // A page that crashes can't hang up. The one that takes its place does.
  await fordere("Antwort vorbereiten");
  await hilfe().getByText("Du bestätigst").waitFor();
  const kanal = await p.kontext.newCDPSession(seite);
  kanal.send("Page.crash").catch(() => undefined);
  await seite.waitForEvent("crash");
  seite = await p.oeffneHauptfenster();
  await bis(async () => (await kosten()).aufrufe >= bisher.aufrufe + 2);
  await seite.waitForTimeout(1000); // another one would come now
  // What had come by then was paid for, and no more.
  const danach = await kosten();
  assert.equal(danach.aufrufe, bisher.aufrufe + 2);
  assert.ok(danach.geschaetzt && danach.ausgabeToken - bisher.ausgabeToken < 100);
  await tempo(0);
});

test("the search finds what is meant", async () => {
  const sinn = seite.getByText("Dem Sinn nach").first();
  await bis(async () => {
    await seite.getByPlaceholder("Nachrichten suchen").fill("");
    await seite.getByPlaceholder("Nachrichten suchen").fill("Geldforderung Überweisung");
    return sinn.waitFor({ timeout: 3000 }).then(
      () => true,
      () => false,
    );
  });
  await seite.getByText("Kein Treffer für „Geldforderung Überweisung“.").waitFor();
});
