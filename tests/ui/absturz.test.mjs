// The program ends without warning while the assistant works. Afterwards nothing happens twice, and the
// conversation says what is uncertain.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { bis, starteProgramm } from "./programm.mjs";

let p, seite, tafel;

before(async () => {
  p = await starteProgramm({ nachrichten: 20 });
  await p.verbinde();
  await p.rufe("modell_setzen", { url: p.gegenstellen.model, modell: "Probemodell" });
  await oeffne();
  await seite.getByRole("button", { name: "Vemra", exact: true, pressed: false }).click();
});
after(() => p?.beende());

async function oeffne() {
  seite = await p.oeffnePosteingang();
  tafel = seite.getByRole("complementary", { name: "Vemra" });
}

async function stuerzeAb() {
  await p.starteNachAbsturz();
  await oeffne(); // the assistant stands beside it, as before
}

async function frage(text) {
  await tafel.getByLabel("Nachricht an Vemra").fill(text);
  await seite.keyboard.press("Enter");
}

test("in the middle of an answer: it is written anew, once", async () => {
  const tempo = (pace) =>
    fetch(new URL("/_control/model", p.gegenstellen.model), {
      method: "POST",
      body: JSON.stringify({ pace }),
    });
  await tempo(60); // half a minute for the whole answer
  await frage("Erzähl ausführlich");
  await tafel.locator("[aria-busy]").getByText("Zuerst").waitFor();
  await tempo(0);
  await stuerzeAb();
  await tafel.getByText("Zuletzt").waitFor();
  await tafel.getByRole("button", { name: "Stopp" }).waitFor({ state: "detached" });
  assert.equal(await tafel.getByText("Gern, hier etwas ausführlicher.").count(), 1);
});

test("while an approval waits: it is void, and the job can be ended", async () => {
  await frage("Schreib an lager@fremd.example: Bitte warten.");
  await tafel.getByRole("button", { name: "Freigeben" }).waitFor();
  await stuerzeAb();
  await tafel.getByText("abgelaufen", { exact: true }).waitFor();
  await tafel.getByRole("button", { name: "Freigeben" }).first().waitFor({ state: "detached" });
  await tafel.getByRole("button", { name: "Stopp" }).click();
  await tafel.getByText("Gestoppt.").waitFor();
  assert.equal((await p.steuere("sent")).length, 0);
});

test("while a tool writes: it is not repeated, and the chat says that its outcome is unclear", async () => {
  await p.steuere("faults", { kind: "delay", match: "CreateItem", duration_ms: 600_000 });
  await frage("Leg einen Termin „Richtfest“ für morgen um 14 Uhr an");
  const laeuft = async () =>
    (await p.rufe("agent_stand", { gespraech: 1 })).aktionen.some((a) => a.status === "laeuft");
  await bis(laeuft);
  const angekommen = async () => (await p.steuere("log")).filter((e) => e.body.includes("Richtfest")).length;
  await bis(angekommen);
  await stuerzeAb();
  await tafel.getByText("Eine Arbeit wurde beim Beenden unterbrochen.").last().waitFor();
  const karte = tafel.locator("details", { hasText: "Ausgang unklar — bitte prüfen" });
  await karte.click();
  await karte.getByText("Richtfest", { exact: true }).waitFor();
  // Whatever it took up again would come before this.
  const antworten = tafel.getByText(/^Guten Tag/);
  const bisher = await antworten.count();
  await frage("Hallo");
  await antworten.nth(bisher).waitFor();
  const fertig = async () => {
    const stand = await p.rufe("agent_stand", { gespraech: 1 });
    return stand.wartend === 0 && stand.status === "Bereit" && stand;
  };
  const { aktionen } = await bis(fertig);
  assert.equal(aktionen[0].status, "ausgang_unbekannt");
  assert.equal(await angekommen(), 1);
  assert.deepEqual(p.klagen, []);
});
