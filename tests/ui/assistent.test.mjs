// The assistant's panel, with the whole program and a simulated model that decides by rule.
import assert from "node:assert/strict";
import { after, afterEach, before, test } from "node:test";
import { bis, druecktUm, gezeichnet, halteAuf, istBereit, starteProgramm } from "./programm.mjs";

let p, seite, tafel;

before(async () => {
  p = await starteProgramm({ nachrichten: 40 });
  await p.verbinde();
  ({ seite } = await p.oeffneMitMail(
    "Lieferung der Winden",
    "Guten Tag,\n\nkönnen Sie uns bis Freitag den Termin bestätigen?\n\nJonas Weidner",
  ));
  tafel = seite.getByRole("complementary", { name: "Vemra" });
});
after(() => p?.beende());
afterEach(() => assert.deepEqual(p.klagen.splice(0), []));

const eingabe = () => tafel.getByLabel("Nachricht an Vemra");
const verlauf = () => tafel.getByRole("log");

async function frage(text) {
  await eingabe().fill(text);
  await seite.keyboard.press("Enter");
}

test("without a model the panel says what is missing", async () => {
  await seite.keyboard.press("Control+j");
  await tafel.getByText("Vemra braucht ein Sprachmodell.").waitFor();
  assert.equal(await eingabe().isDisabled(), true);
  await p.rufe("modell_setzen", {
    url: p.gegenstellen.model,
    modell: "Probemodell",
  });
  await eingabe().and(seite.locator(":enabled")).waitFor();
});

test("beside the open panel a message keeps room to be read in small windows", async () => {
  await seite.setViewportSize({ width: 1100, height: 700 });
  await seite.locator(".qd-zeile", { hasText: "Lieferung der Winden" }).click();
  const text = await seite.locator(".qd-lesen-rollen").boundingBox();
  const rand = await tafel.boundingBox();
  assert.ok(text.width >= 480, `only ${text.width} px`);
  assert.ok(text.x + text.width <= rand.x + 1, "the panel covers it");
  await seite.setViewportSize({ width: 1440, height: 900 });
});

test("a question about mail is answered with cards that open it", async () => {
  await frage("Welche Mails gibt es zu Winden?");
  const karte = verlauf()
    .getByRole("button", { name: /Lieferung der Winden/ })
    .first();
  await karte.waitFor();
  const fenster = await p.neuesFenster(() => karte.click());
  await fenster.getByText("bis Freitag den Termin bestätigen").first().waitFor();
  await fenster.close();
  // A suggested sentence is sent as it stands.
  await verlauf().getByRole("button", { name: "Gibt es dazu einen Termin?" }).click();
  await verlauf().getByText("Gibt es dazu einen Termin?").waitFor();
});

test("cards of contacts, notes and appointments open what they show", async () => {
  const karte = (name) => verlauf().locator(".qd-karten").last().getByRole("button", { name });
  await frage("Wer ist Bernd Jäger?");
  await karte(/^Bernd Jäger/).click();
  await seite.getByRole("main").getByRole("heading", { name: "Bernd Jäger" }).waitFor();

  await frage("Zeig mir meine Notizen");
  const notiz = karte(/Fragen an die Statikerin/);
  await notiz.click();
  await seite.getByRole("main").getByText("Trägt die Bodenplatte").last().waitFor();

  await frage("Was steht diese Woche an?");
  await verlauf().getByText("Das steht in den nächsten sieben Tagen an:").waitFor();
  await verlauf().getByRole("button", { name: "Was ist davon am wichtigsten?" }).waitFor();
  const termin = verlauf().locator(".qd-karten").last().getByRole("button").first();
  const titel = await termin.locator("strong").textContent();
  await termin.click();
  await seite.getByRole("dialog").getByText(titel).waitFor();
  await seite.keyboard.press("Escape");
  await seite.getByRole("button", { name: /^E-Mail/ }).click();
});

test("a second question while the first is still on its way is asked, too", async () => {
  const weiter = await halteAuf(seite, "agent_senden");
  await frage("Wer ist Carla Winter?");
  await frage("Wer ist Deniz Aydın?");
  await weiter();
  for (const name of ["Carla Winter", "Deniz Aydın"])
    await verlauf().locator(".qd-frage", { hasText: name }).waitFor();
  await verlauf()
    .locator(".qd-karten")
    .last()
    .getByRole("button", { name: /^Deniz Aydın/ })
    .waitFor();
});

test("company documents come with their sources, and both lead to the web page", async () => {
  const dokumente = {
    kennung: "dokumente",
    name: "Dokumentsuche",
    art: "rag",
    protokoll: "mcp",
    basisUrl: p.gegenstellen.documents,
    aktiv: true,
    schluesselHeader: "Authorization",
    bearer: true,
    werkzeuge: [],
  };
  const sichere = (werkzeuge) =>
    p.rufe("anbindung_speichern", {
      verbindung: { ...dokumente, werkzeuge },
      schluessel: p.gegenstellen.documents_key,
      schluesselLoeschen: false,
    });
  await sichere([]);
  const { werkzeuge } = await p.rufe("anbindung_entdecken", {
    kennung: "dokumente",
  });
  const quellen = {
    liste: "/treffer",
    text: "/text",
    titel: "/titel",
    url: "/adresse",
    stelle: "/stelle",
  };
  await sichere(werkzeuge.map((w) => ({ ...w, aktiv: true, wirkung: "lesen", quellen })));

  const ziel = "https://dokumente.nordlicht.example/VT-09";
  const geoeffnet = async () => (await p.ereignisse()).find((e) => e.art === "im_system")?.ziel;
  await frage("Zeig mir Dokumente zu Rabatt");
  await verlauf().getByRole("heading", { name: "Quellen · Dokumentsuche" }).waitFor();
  await p.ereignisse();
  for (const weg of [
    verlauf().getByRole("link", { name: "Rabattstaffel" }),
    verlauf().getByRole("button", { name: /^Rabattstaffel/ }),
  ]) {
    await weg.click();
    assert.equal(await bis(geoeffnet), ziel);
  }
});

test("mail goes out after a yes to exactly what is shown, and never after a no", async () => {
  const gesendet = async () => JSON.stringify(await p.steuere("sent"));
  await frage("Schreib an einkauf@fremd.example: Wir nehmen das Angebot an.");
  const karte = verlauf().getByRole("region", {
    name: /^Freigabe \d+: E-Mail senden/,
  });
  await karte.getByText("einkauf@fremd.example").waitFor();
  await karte.getByText("Wir nehmen das Angebot an.").waitFor();
  assert.doesNotMatch(await gesendet(), /einkauf@fremd/);
  await karte.getByRole("button", { name: "Ablehnen" }).click();
  await verlauf().getByText("In Ordnung, es geht nichts hinaus.").waitFor();
  assert.doesNotMatch(await gesendet(), /einkauf@fremd/);

  await frage("Schreib an lager@fremd.example: Bitte zwei Winden zurücklegen.");
  await karte.getByText("lager@fremd.example").waitFor();
  // The button has come under a click, or a key, that was meant for something else.
  const freigeben = karte.getByRole("button", { name: "Freigeben" });
  await druecktUm(seite, 0);
  const { x, y } = await freigeben.boundingBox();
  await seite.mouse.click(x + 5, y + 5);
  await freigeben.press("Enter");
  await druecktUm(seite, null);
  await istBereit(freigeben);
  assert.doesNotMatch(await gesendet(), /lager@fremd/);
  await freigeben.click();
  await verlauf()
    .getByText(/ist zum Versand eingereiht/)
    .waitFor();
  await verlauf().getByText("ausgeführt", { exact: true }).waitFor();
  await bis(async () => /lager@fremd/.test(await gesendet()));
});

test("a typed yes counts once the end of the card has been seen", async () => {
  const gesendet = async () => /lang@fremd/.test(JSON.stringify(await p.steuere("sent")));
  await frage(`Schreib an lang@fremd.example: ${"Die Winden stehen in der Halle. ".repeat(150)}`);
  const freigeben = verlauf()
    .getByRole("region", { name: /^Freigabe \d+: E-Mail senden/ })
    .getByRole("button", { name: "Freigeben" });
  for (const einwaende of [1, 2]) {
    await freigeben.waitFor();
    await verlauf().evaluate((e) => (e.scrollTop = 0));
    await freigeben.and(seite.locator("[aria-disabled]")).waitFor();
    await frage("ja");
    const einwand = verlauf().getByText("Diese Vorschau war noch nicht ganz zu sehen.");
    await bis(async () => (await einwand.count()) === einwaende);
  }
  assert.equal(await gesendet(), false);
  await freigeben.scrollIntoViewIfNeeded();
  await istBereit(freigeben);
  await frage("ja");
  await bis(gesendet);
});

test("a stop says of a letter in the outbox that it still goes out", async () => {
  await p.steuere("faults", { kind: "hang_up", match: "CreateItem", times: 1000 });
  await frage("Schreib an chef@fremd.example: Ich gehe.");
  const freigeben = verlauf()
    .getByRole("region", { name: /^Freigabe \d+: E-Mail senden/ })
    .getByRole("button", { name: "Freigeben" });
  await istBereit(freigeben);
  await freigeben.click();
  await bis(async () => (await p.rufe("agent_stand", { gespraech: 1 })).aktionen[0].status === "erledigt");
  await frage("Stopp");
  await verlauf()
    .getByText(/^Gestoppt\. Noch im Postausgang: .+\. Was du dort nicht verwirfst, geht hinaus\.$/)
    .waitFor();
  await p.steuere("faults", undefined, "DELETE");
  for (const { marke } of await p.rufe("postausgang")) await p.rufe("postausgang_verwerfen", { marke });
  await bis(async () => !(await p.rufe("postausgang")).length);
  assert.doesNotMatch(JSON.stringify(await p.steuere("sent")), /chef@fremd/);
});

test("a question about a message carries it along, until it is sent or taken away", async () => {
  const zeile = seite.locator(".qd-zeile", { hasText: "Lieferung der Winden" }).first();
  const waehle = async () => {
    await zeile.click({ button: "right" });
    await seite.getByRole("menuitem", { name: "Assistent fragen" }).click();
  };
  const bezug = tafel.getByRole("button", { name: "Bezug entfernen" });
  await waehle();
  await bezug.click();
  await bezug.first().waitFor({ state: "detached" });
  await waehle();
  await frage("Worum geht es hier?");
  await verlauf().locator("blockquote", { hasText: "bis Freitag den Termin" }).waitFor();
  await bezug.first().waitFor({ state: "detached" });
});

test("an answer that was drafted for a message is sent once, and nothing of it stays", async () => {
  const { address } = p.gegenstellen;
  const entwuerfe = async () => {
    const { id } = (await p.rufe("folders", { konto: address })).find((o) => o.role === "drafts");
    return (await p.rufe("messages", { folder: id, konto: address })).filter((n) =>
      n.subject.includes("Lieferung der Winden"),
    );
  };
  const zeile = seite.locator(".qd-zeile", { hasText: "Lieferung der Winden" }).first();
  await zeile.click({ button: "right" });
  await seite.getByRole("menuitem", { name: "Assistent fragen" }).click();
  await frage("Entwirf eine Antwort: Der Termin steht.");
  await verlauf().getByText("Die Antwort liegt bei den Entwürfen.").waitFor();
  await bis(async () => (await entwuerfe()).length === 1);
  await zeile.click();
  const uebernehmen = seite.getByRole("button", { name: "In Antwort übernehmen" });
  const brief = await p.neuesFenster(() => uebernehmen.click());
  await brief.getByText("Der Termin steht.").waitFor();
  await brief.keyboard.press("Control+Enter");
  await uebernehmen.waitFor({ state: "detached" });
  await bis(async () => (await entwuerfe()).length === 0);
});

test("a drafted answer that another device has taken away isn't sent without a question", async () => {
  const { address } = p.gegenstellen;
  const zeile = seite.locator(".qd-zeile", { hasText: "Sommerfest" }).first();
  await zeile.click({ button: "right" });
  await seite.getByRole("menuitem", { name: "Assistent fragen" }).click();
  await frage("Entwirf eine Antwort: Ich bringe Kuchen mit.");
  await bis(async () => !(await p.rufe("postausgang")).length);
  await zeile.click();
  const uebernehmen = seite.getByRole("button", { name: "In Antwort übernehmen" });
  await uebernehmen.waitFor();
  await p.steuere("device", { mailbox: address, item: "AW: Sommerfest: wer bringt was mit?", do: "delete" });
  const brief = await p.neuesFenster(() => uebernehmen.click());
  await brief.getByText("Ich bringe Kuchen mit.").waitFor();
  await brief.keyboard.press("Control+Enter");
  await brief
    .getByRole("dialog", { name: "Trotzdem senden?" })
    .getByRole("button", { name: "Senden" })
    .click();
  await uebernehmen.waitFor({ state: "detached" });
});

test("while an answer grows the reader stays where he is, and can stop it", async () => {
  const oben = () => verlauf().evaluate((e) => e.scrollTop);
  const tempo = (pace) =>
    fetch(new URL("/_control/model", p.gegenstellen.model), {
      method: "POST",
      body: JSON.stringify({ pace }),
    });
  await tempo(250); // the answer is not at its end before a busy machine has looked
  await frage("Erzähl ausführlich von der Ablage");
  const entstehende = verlauf().locator("[aria-busy]");
  await entstehende.getByText("Zuerst").waitFor();
  const waechst = async () => {
    const laenge = (await entstehende.textContent()).length;
    await seite.waitForFunction(
      (l) => document.querySelector("[role=log] [aria-busy]").textContent.length > l + 100,
      laenge,
    );
  };
  await verlauf().hover();
  await seite.mouse.wheel(0, -200);
  await gezeichnet(seite);
  const ort = await oben();
  await waechst();
  assert.equal(await oben(), ort);
  // A focus that moves takes the text along as well, wherever the mouse rests.
  const knoepfe = verlauf().getByRole("button");
  if (await knoepfe.count()) await knoepfe.last().hover();
  const hier = await verlauf().evaluate((e) => (e.scrollTop -= 200));
  await waechst();
  assert.equal(await oben(), hier);

  await tafel.getByRole("button", { name: "Stopp" }).click();
  await entstehende.waitFor({ state: "detached" });
  await tempo(15);
  await tafel.getByRole("button", { name: "Stopp" }).waitFor({ state: "detached" });
  await verlauf().getByText("Zuletzt").first().waitFor({ state: "detached" });
});

test("conversations keep what is written in them, and can be named, archived and opened again", async () => {
  await eingabe().fill("noch nicht fertig");
  // On a slow machine the first question is written before the page knows more of the new conversation.
  const weiter = await halteAuf(seite, "agent_stand");
  await tafel.getByRole("button", { name: "Neues Gespräch" }).click();
  await seite.waitForFunction(() => document.querySelector(".qd-tafel textarea").value === "");
  await frage("Erzähl mir etwas über Ordnung im Postfach");
  await weiter();
  await verlauf().getByText("Zuletzt").waitFor();
  const titel = tafel.getByTitle("Gespräche");
  await titel.getByText("Erzähl mir etwas").waitFor();

  const mehr = async (eintrag) => {
    await tafel.getByRole("button", { name: "Mehr", exact: true }).click();
    await seite.getByRole("menuitem", { name: eintrag }).click();
  };
  await mehr("Umbenennen …");
  await seite.getByLabel("Titel").fill("Ordnung");
  await seite.keyboard.press("Enter");
  await titel.getByText("Ordnung").waitFor();
  await mehr("Archivieren");
  await tafel.getByText("Dieses Gespräch ist archiviert.").waitFor();
  await tafel.getByRole("button", { name: "Wieder öffnen" }).click();
  await eingabe().waitFor();

  await seite.reload();
  await titel.click();
  await tafel.getByRole("button", { name: /^Allgemein/ }).click();
  await eingabe().and(seite.locator(":enabled")).waitFor();
  assert.equal(await eingabe().inputValue(), "noch nicht fertig");
});

test("a card that waits in another conversation is seen from every other", async () => {
  await frage("Schreib an spaeter@fremd.example: Bitte melden.");
  const karte = verlauf().getByRole("region", { name: /^Freigabe \d+: E-Mail senden/ });
  await karte.waitFor();
  await tafel.getByRole("button", { name: "Neues Gespräch" }).click();
  await karte.waitFor({ state: "detached" });
  await tafel.getByTitle("Gespräche: In einem anderen wartet eine Freigabe").click();
  await tafel.getByRole("button", { name: "Freigabe offen" }).click();
  await karte.getByRole("button", { name: "Ablehnen" }).click();
  await tafel.getByTitle("Gespräche", { exact: true }).waitFor();
  await karte.waitFor({ state: "detached" });
});

// As after a night: nobody was there in time.
test("a card that has run out can be prepared again, and its job goes on", async () => {
  await frage("Schreib an nacht@fremd.example: Bitte melden.");
  const karte = () => verlauf().getByRole("region", { name: /^Freigabe \d+: E-Mail senden/ });
  await karte().waitFor();
  await p.starteNachAbsturz();
  seite = await p.oeffnePosteingang(); // the assistant stands beside it, as before
  tafel = seite.getByRole("complementary", { name: "Vemra" });
  await tafel.getByTitle("Gespräche").waitFor();
  await karte().getByRole("button", { name: "Neu vorbereiten" }).click();
  const freigeben = karte().getByRole("button", { name: "Freigeben" });
  await istBereit(freigeben);
  // Nothing slides away from under the mouse when there is suddenly more room below.
  const { x, y } = await freigeben.boundingBox();
  await seite.mouse.move(x + 5, y + 5);
  await seite.mouse.move(x + 9, y + 9);
  await eingabe().evaluate((e) => (e.closest(".qd-chateingabe").style.display = "none"));
  await gezeichnet(seite);
  await istBereit(freigeben);
  assert.equal((await freigeben.boundingBox()).y, y);
  await freigeben.click();
  await verlauf()
    .getByText(/ist zum Versand eingereiht/)
    .last()
    .waitFor();
  await karte().waitFor({ state: "detached" });
  await bis(async () => /nacht@fremd/.test(JSON.stringify(await p.steuere("sent"))));
});
