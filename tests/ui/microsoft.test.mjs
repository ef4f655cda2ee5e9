// A Microsoft 365 mailbox, from the sign-in in the browser to an answer.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { bis, starteProgramm } from "./programm.mjs";

let p, seite;

before(async () => {
  p = await starteProgramm();
  seite = await p.oeffneHauptfenster();
});
after(() => p?.beende());

test("signing in happens in the browser", async () => {
  await seite.getByRole("tab", { name: /Microsoft 365/ }).click();
  await seite.getByRole("button", { name: "Anmelden" }).click();
  await seite.getByText("Bitte im Browser anmelden …").waitFor();
  await (await p.imBrowser()).close();
  await seite.getByRole("listbox", { name: /Posteingang/ }).waitFor();
  assert.deepEqual(await p.rufe("konto_aktuell"), p.gegenstellen.address);
});

test("an answer goes out", async () => {
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "eva@fremd.example",
    name: "Eva Lang",
    subject: "Treffen mit Eva",
    text: "Passt Montag?\n\nSoll        Haben\n              55,00",
  });
  await seite.getByRole("button", { name: "Abgleichen" }).click();
  await seite.locator(".qd-zeile", { hasText: "Treffen mit Eva" }).click();
  await seite.locator(".qd-nachrichtkopf h1", { hasText: "Treffen mit Eva" }).waitFor();
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+r"));
  await brief.getByText("Passt Montag?").waitFor();
  await brief.keyboard.type("Ja.");
  await brief.keyboard.press("Control+Enter");
  await seite.getByText(/Liegt im Postausgang|ist unterwegs/).waitFor();
  const antworten = async () => (await p.steuere("sent")).filter((m) => m.subject === "AW: Treffen mit Eva");
  await bis(async () => (await antworten()).length);
  await bis(async () => !(await p.rufe("postausgang")).length); // from now on nothing more goes out
  const mails = await antworten();
  assert.deepEqual(
    mails.map((m) => m.recipients),
    [["eva@fremd.example"]],
  );
  assert.match(mails[0].mime, /Passt Montag\?<\/p\s*><p>Soll(&nbsp;| ){8}Haben<br>(&nbsp;| ){14}55,00/);
});

test("a message counts as answered also when its answer lay among the drafts before", async () => {
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "eva@fremd.example",
    name: "Eva Lang",
    subject: "Kette",
    text: "Wie lang?",
  });
  await seite.getByRole("button", { name: "Abgleichen" }).click();
  await seite.locator(".qd-zeile", { hasText: "Kette" }).click();
  await seite.locator(".qd-nachrichtkopf h1", { hasText: "Kette" }).waitFor();
  const brief = await p.neuesFenster(() => seite.keyboard.press("Control+r"));
  await brief.getByText("Wie lang?").waitFor();
  await brief.keyboard.type("Zehn ");
  await brief.keyboard.press("Control+s");
  await brief.getByText("Der Entwurf ist gespeichert.").waitFor();
  await brief.close();
  await bis(async () => !(await p.rufe("postausgang")).length);

  await seite.getByRole("treeitem", { name: "Entwürfe" }).click();
  const entwurf = seite.locator(".qd-zeile", { hasText: "AW: Kette" });
  const weiter = await p.neuesFenster(() => entwurf.dblclick());
  await weiter.getByText("Zehn").waitFor();
  await weiter.keyboard.type("Meter.");
  await weiter.getByText("Zehn Meter.").waitFor();
  await weiter.getByRole("button", { name: "Senden" }).click(); // once it can be pressed
  await seite.getByRole("treeitem", { name: /^Posteingang/ }).click();
  await seite.locator(".qd-zeile", { hasText: "Kette" }).getByLabel("Beantwortet").waitFor();
});

test("a new contact goes to the address book that its form names, also into an empty one", async () => {
  const zweites = p.gegenstellen.address.replace(/^[^@]+/, "bernd.jaeger");
  await p.steuere("identity", { sign_in_as: zweites });
  const verbunden = p.rufe("konto_verbinden", { adresse: zweites, aufbewahrungTage: 0 });
  await (await p.imBrowser()).close();
  await verbunden;
  await seite.reload();
  await seite.getByRole("button", { name: /^Kontakte/ }).click();
  await seite.getByRole("button", { name: "Neuer Kontakt" }).click();
  await seite.getByLabel("Name", { exact: true }).fill("Zara Zander");
  const buch = await seite.getByLabel("Adressbuch").locator("option:checked").innerText();
  await seite.getByRole("button", { name: "Speichern", exact: true }).click();
  const wo = await bis(async () => {
    for (const { adresse } of await p.rufe("konten"))
      if ((await p.rufe("kontakte", { konto: adresse })).some((k) => k.name === "Zara Zander"))
        return adresse;
  });
  assert.ok(buch.endsWith(wo), `${buch} is named, ${wo} has it`);
});
