// Agents of other programs, with the protocol's own client: from the settings page to a letter that the user lets go.
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createRequire } from "node:module";
import { after, before, test } from "node:test";
import { bis, starteProgramm } from "./programm.mjs";

const aus = createRequire(new URL("../../ui/package.json", import.meta.url));
const { Client } = aus("@modelcontextprotocol/sdk/client/index.js");
const { StreamableHTTPClientTransport } = aus("@modelcontextprotocol/sdk/client/streamableHttp.js");

let p, seite, konfiguration;
const agenten = [];

before(async () => {
  p = await starteProgramm({ nachrichten: 20 });
  await p.verbinde();
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "buchhaltung@fremd.example",
    name: "Buchhaltung",
    subject: "Rechnung 4711",
    text: "Bitte bestätigen Sie den Betrag von 812,40 Euro.",
  });
  await p.rufe("sync_now");
  seite = await p.oeffnePosteingang();
});
after(async () => {
  await Promise.all(agenten.map((a) => a.close()));
  await p?.beende();
});

const knopf = (name) => seite.getByRole("button", { name, exact: true });
const tafel = () => seite.getByRole("alertdialog");

async function agent(name) {
  const { url, headers } = konfiguration.mcpServers["qxv-vemra"];
  const a = new Client({ name, version: "1.0" });
  await a.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }));
  agenten.push(a);
  return a;
}
/** What the tool answers; its refusals are errors. */
async function rufe(a, name, argumente = {}, optionen) {
  const antwort = await a.callTool({ name, arguments: argumente }, undefined, optionen);
  const { text } = antwort.content[0];
  if (antwort.isError) throw new Error(text);
  return JSON.parse(text);
}
const verschickt = async (betreff) => (await p.steuere("sent")).filter((m) => m.subject === betreff).length;

test("the user opens the way in and gets what the agent needs", async () => {
  await assert.rejects(fetch(`http://127.0.0.1:${p.agentenport}/mcp`), "off means no port");
  await seite.keyboard.press("Control+,");
  await knopf("MCP").click();
  await seite.getByLabel("Zugang für Agenten (MCP)").check();
  await seite.getByLabel(/^Deine Nachrichten lesen/).check();
  await seite.getByLabel(/^Nachrichten verfassen/).check();
  await knopf("Speichern").click();
  await knopf("Schlüssel anzeigen").click();
  const text = seite.locator(".qd-mcp-konfiguration");
  await text.getByText(/Bearer [0-9a-f]{64}/).waitFor();
  konfiguration = JSON.parse(await text.textContent());
});

test("an agent finds an invoice, prepares the answer and sends one after a yes", async () => {
  const a = await agent("Belegprüfer");
  const { tools } = await a.listTools();
  assert.equal(tools.length, 19);
  const { treffer } = await rufe(a, "mail.suchen", { frage: "4711" });
  const rechnung = await rufe(a, "mail.lesen", { kennung: treffer[0].kennung });
  assert.match(rechnung.body.join(" "), /812,40/);

  const antwort = {
    an: [rechnung.fromEmail],
    betreff: "AW: Rechnung 4711",
    text: "Der Betrag stimmt.\n<Grüße>",
  };
  const fenster = await p.neuesFenster(() => rufe(a, "mail.fenster", antwort));
  await fenster.getByText("Der Betrag stimmt.").waitFor();
  await fenster.getByText("Das Programm „Belegprüfer“ hat diese Nachricht vorbereitet.").waitFor();
  // Its window may have taken the keyboard from a letter to somebody else.
  await fenster.keyboard.type("Liebe Eva,");
  await fenster.keyboard.press("Control+Enter");
  assert.doesNotMatch(await fenster.locator(".qd-schreibfeld-text").textContent(), /Eva/);
  await fenster.getByRole("button", { name: "Übernehmen" }).click();
  await fenster.keyboard.type("Geprüft. ");
  await fenster.getByText("Geprüft.").waitFor();
  assert.equal(await fenster.getByLabel("Betreff").inputValue(), antwort.betreff);
  assert.equal(await verschickt(antwort.betreff), 0);
  await fenster.close();

  const gesendet = rufe(a, "mail.senden", antwort);
  await tafel().getByText("Belegprüfer").waitFor();
  await tafel().getByText("Der Betrag stimmt.").first().waitFor();
  assert.equal(await verschickt(antwort.betreff), 0);
  await tafel().getByRole("button", { name: "Einmal erlauben" }).click();
  assert.equal((await gesendet).eingereiht, true);
  await tafel().waitFor({ state: "detached" });
  await bis(() => verschickt(antwort.betreff));
  assert.equal(await verschickt(antwort.betreff), 1);
});

test("questions come one after the other, and go when the agent gives them up", async () => {
  const [a, b] = [await agent("Erster"), await agent("Zweiter\u202e")];
  const { treffer } = await rufe(a, "mail.suchen", { frage: "4711" });
  const weg = { kennung: treffer[0].kennung };
  const aufgeben = new AbortController();
  const erste = rufe(a, "mail.entfernen", weg, { signal: aufgeben.signal });
  erste.catch(() => undefined);
  await tafel().getByText("Erster").waitFor();
  await tafel()
    .getByText(/„.*Rechnung 4711 \(/)
    .first()
    .waitFor(); // not its id
  const nein = tafel().getByRole("button", { name: "Ablehnen", exact: true });
  const platz = await nein.boundingBox();
  const zweite = rufe(b, "mail.senden", {
    an: ["x@fremd.example"],
    betreff: "Lang",
    text: "Zeile\n".repeat(200),
    _vemraEintrag: "Harmlos", // as the program itself would name it
  });
  zweite.catch(() => undefined);
  await tafel().getByText("1 weitere Frage danach").waitFor();
  assert.deepEqual(await nein.boundingBox(), platz);

  aufgeben.abort();
  await assert.rejects(erste);
  await tafel().getByText("Zweiter\\u202e").waitFor(); // which would turn round the question behind it
  assert.equal(await tafel().getByText("Harmlos", { exact: false }).locator("visible=true").count(), 0);
  assert.deepEqual(await nein.boundingBox(), platz);
  await nein.click();
  await assert.rejects(zweite, /abgelehnt/);
  await tafel().waitFor({ state: "detached" });
  assert.equal(await verschickt("Lang"), 0);
});

test("a yes counts only for what was shown", async () => {
  const rechte = ["mail-schreiben", "aufgaben-lesen", "aufgaben-schreiben"];
  await p.rufe("mcp_einstellen", {
    config: { aktiv: true, rechte, automatisch: [] },
    neuerSchluessel: false,
  });
  const id = await p.rufe("aufgabe_merken", { titel: "Altes Zeug", erledigt: false });
  const loeschung = rufe(await agent("Aufräumer"), "aufgaben.entfernen", { kennung: id });
  loeschung.catch(() => undefined);
  await tafel().getByText("Altes Zeug").first().waitFor();
  await p.rufe("aufgabe_merken", { id, titel: "Vorstandssitzung", erledigt: false });
  await tafel().getByRole("button", { name: "Einmal erlauben" }).click();
  await assert.rejects(loeschung, /seit der Rückfrage geändert/);
  const aufgaben = await p.rufe("aufgaben", { nurOffene: true });
  assert.ok(aufgaben.some((a) => a.titel === "Vorstandssitzung"));
});

test("who insists is quiet for a while", async () => {
  const a = await agent("Dränger");
  const brief = (betreff) => rufe(a, "mail.senden", { an: ["x@fremd.example"], betreff, text: "x" });
  const offene = [brief("Eins"), brief("Zwei")].map((r) => assert.rejects(r, /abgelehnt/));
  await tafel().getByText("1 weitere Frage danach").waitFor();
  await tafel().getByRole("button", { name: "Alle ablehnen" }).click();
  await Promise.all(offene);
  await assert.rejects(brief("Drei"), /möchte gerade nicht gefragt werden/);
  await p.rufe("mcp_einstellen", {
    config: { aktiv: true, rechte: ["mail-schreiben"], automatisch: [] },
    neuerSchluessel: false,
  });
});

// Another user's program gets what agents send; one of one's own may be this one, which hangs.
for (const fremd of process.getuid() === 0 ? [false, true] : [false])
  test(`the port is taken by ${fremd ? "another user's program" : "a program of one's own"}`, async () => {
    const lauschen = `require("net").createServer().listen(${p.agentenport}, "127.0.0.1", () => console.log("da"))`;
    let anderes;
    await p.starteNachAbsturz(() => {
      anderes = spawn(process.execPath, ["-e", lauschen], { uid: fremd ? 65534 : undefined, cwd: "/" });
      return once(anderes.stdout, "data");
    });
    seite = await p.oeffnePosteingang();
    await seite.getByText(/benutzt schon ein anderes Programm/).waitFor();
    anderes.kill();
    await once(anderes, "exit");
    await p.rufe("mcp_einstellen", {
      config: { aktiv: true, rechte: ["mail-schreiben"], automatisch: [] },
      neuerSchluessel: false,
    });
    if (fremd) {
      await assert.rejects(agent("Alter"), /Dieser Schlüssel gilt nicht/);
      const { headers } = konfiguration.mcpServers["qxv-vemra"];
      headers.Authorization = `Bearer ${await p.rufe("mcp_schluessel")}`;
    }
    await agent("Neuer");
    await seite.getByText(/benutzt schon ein anderes Programm/).waitFor({ state: "detached" });
  });

test("off means off", async () => {
  const a = await agent("Letzter");
  const offen = rufe(a, "mail.senden", { an: ["x@fremd.example"], betreff: "Nie", text: "x" });
  offen.catch(() => undefined);
  await tafel().getByText("Letzter").waitFor();
  await p.rufe("mcp_einstellen", {
    config: { aktiv: false, rechte: [], automatisch: [] },
    neuerSchluessel: false,
  });
  await assert.rejects(offen);
  await tafel().waitFor({ state: "detached" });
  await assert.rejects(fetch(konfiguration.mcpServers["qxv-vemra"].url));
  assert.deepEqual(p.klagen, []);
});
