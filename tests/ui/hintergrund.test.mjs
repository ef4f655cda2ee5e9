// What the assistant does on its own, from the settings page on: off at first, switched on in the conversation,
// within its limit and with its cost in view.
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { after, before, test } from "node:test";
import { bis, druecktUm, starteProgramm } from "./programm.mjs";

let p, seite, tafel, einstellungen;

before(async () => {
  p = await starteProgramm({ nachrichten: 20, schneller: 30 });
  await p.verbinde();
  await p.rufe("modell_setzen", {
    url: p.gegenstellen.model,
    modell: "Probemodell",
  });
  seite = await p.oeffnePosteingang();
  await seite.keyboard.press("Control+,");
  await seite.getByRole("button", { name: "Assistent", exact: true }).click();
  tafel = seite.getByRole("complementary", { name: "Vemra" });
  einstellungen = seite.getByRole("main");
});
after(() => p?.beende());

const aufrufe = async () => (await p.rufe("agent_stand", { gespraech: 1 })).aufrufe;
const aufgabe = async (titel) =>
  (await p.rufe("aufgaben", { nurOffene: true, konto: p.gegenstellen.address })).some(
    (a) => a.titel === titel,
  );

async function bringe(betreff) {
  await p.steuere("deliver", {
    to: p.gegenstellen.address,
    from: "buchhaltung@fremd.example",
    name: "Buchhaltung",
    subject: betreff,
    text: "Bitte bis Monatsende zahlen.",
  });
  await p.rufe("sync_now");
}

const arbeitet = () => einstellungen.getByLabel("Im Hintergrund arbeiten");

async function sage(satz) {
  await tafel.getByLabel("Nachricht an Vemra").fill(satz);
  await seite.keyboard.press("Enter");
}

async function gibFrei() {
  const ja = tafel.getByRole("button", { name: "Freigeben", exact: true });
  await ja.hover();
  await seite.waitForTimeout(1000); // a yes counts once the question has stood under the mouse for a moment
  await ja.click();
}

async function setzeLimit(aufrufe) {
  const feld = einstellungen.getByLabel("Anfragen am Tag");
  await feld.fill(String(aufrufe));
  await feld.press("Enter");
}

test("nothing is asked of the model until the user switches it on", async () => {
  await arbeitet().waitFor();
  assert.equal(await arbeitet().isChecked(), false);
  await bringe("Rechnung 1");
  await seite.waitForTimeout(2500);
  assert.equal(await aufrufe(), 0);
});

test("switched on, new mail is worked on by the user's rules, and its cost is seen", async () => {
  // Two changes in a row, and none undoes the other.
  await einstellungen.getByLabel("Eigene Vorschläge machen").uncheck();
  await arbeitet().check();
  await einstellungen.getByLabel("Eigene Vorschläge machen").check();
  await bis(async () => {
    const { aktiv, proaktiv } = (await p.rufe("agent_stand", { gespraech: 1 })).einstellungen;
    return aktiv && proaktiv;
  });
  await seite.keyboard.press("Control+j");
  await sage("Ab jetzt: Leg für jede Rechnung eine Aufgabe an.");
  await gibFrei();
  await tafel.getByText("Gemerkt.").waitFor();
  const vorher = await aufrufe();
  await bringe("Rechnung 2");
  await tafel.getByText("Neue Aufgabe aus einer Mail: „Rechnung 2“.").waitFor();
  assert.equal(await aufgabe("Rechnung 2"), true);
  // What came while it was off is no news.
  assert.equal(await aufgabe("Rechnung 1"), false);
  assert.notEqual(await aufrufe(), vorher);
  await bis(async () => einstellungen.getByText(`sind heute ${await aufrufe()} verbraucht`).count());
});

test("what it did by itself stands there, and an answer about it stays as it was", async () => {
  await tafel.locator(".qd-getanes", { hasText: "„Rechnung 2“" }).waitFor();
  await sage("Was machst du im Hintergrund?");
  const antwort = tafel.locator(".qd-stand").last();
  await antwort.getByText("„Rechnung 2“").waitFor();
  const damals = await antwort.innerText();
  await sage("Hallo");
  await bis(async () => !damals.includes(`${await aufrufe()} von`));
  await seite.waitForTimeout(500);
  assert.equal(await antwort.innerText(), damals);
});

test("once a day it makes a proposal", async () => {
  execFileSync("python3", [
    "-c",
    "import sqlite3, sys; d = sqlite3.connect(sys.argv[1], timeout=9); " +
      "d.execute(\"UPDATE meta SET wert=CAST(wert AS INTEGER)-90000000 WHERE id='proaktiv'\"); d.commit()",
    `${p.daten}/mitarbeiter.db`,
  ]);
  await tafel.getByText(/Du hast \d+ offene Aufgaben/).waitFor();
});

test("what it reports is seen in whichever conversation the user is", async () => {
  await tafel.getByRole("button", { name: "Neues Gespräch" }).click();
  await bringe("Rechnung 2b");
  const hinweis = seite.getByText(/^Vemra meldet: Neue Aufgabe aus einer Mail: „Rechnung 2b/);
  await hinweis.waitFor();
  await druecktUm(seite, 1e9); // at once it would still mean the button that stood there before
  await seite.getByRole("button", { name: "Ansehen", exact: true }).click();
  await druecktUm(seite, null);
  await tafel.getByRole("log").getByText("Neue Aufgabe aus einer Mail: „Rechnung 2b").waitFor();
  await hinweis.waitFor({ state: "detached" });
});

test("at its limit it waits, goes on when the user raises it, and can be paused", async () => {
  await setzeLimit(10);
  await einstellungen.getByText("Vom Tageslimit (10 Anfragen)").waitFor();
  for (let bisher; (bisher = await aufrufe()) < 10;) {
    await sage("Hallo");
    await bis(async () => (await aufrufe()) !== bisher); // fewer when a new day has begun
  }
  await bringe("Rechnung 3");
  await seite.getByText(/^Tageslimit erreicht/).waitFor();
  assert.equal(await aufgabe("Rechnung 3"), false);
  await setzeLimit(50);
  await bis(() => aufgabe("Rechnung 3"));

  await sage("Pausiere die Hintergrundarbeit.");
  await gibFrei();
  await einstellungen.locator("input:not(:checked)").and(arbeitet()).waitFor();
  await bringe("Rechnung 4");
  await seite.waitForTimeout(2500);
  assert.equal(await aufgabe("Rechnung 4"), false);
  assert.deepEqual(p.klagen, []);
});
