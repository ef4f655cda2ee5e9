// Once for one intention: whoever clicks twice where once would do, holds a key down or types faster than the program
// answers. And the keys always have a place to go.
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { before } from "node:test";
import { promisify } from "node:util";
import { bis, starteFenster, test } from "./fenster.mjs";

const ausfuehren = promisify(execFile);
const TAG = 86_400_000;
/** Between the two halves of a click that is made twice: quick servers answer in that time. */
const HAELFTEN = { pause: 350 };

let p, seite;
const knopf = (name) => seite.getByRole("button", { name, exact: true });
const ansicht = (name) => seite.ansicht(name);
const zeile = (text) => seite.locator(".qd-zeile[role=option]", { hasText: text });
const gewaehlt = (text) => seite.locator(".qd-zeile[aria-selected=true]", { hasText: text }).waitFor();
const termine = async () =>
  p.rufe("termine", { vonMs: Date.now() - 40 * TAG, bisMs: Date.now() + 400 * TAG });
const fokus = (frage) => seite.frage(`() => (${frage})(document.activeElement)`);
const offene = async () =>
  (await p.ereignisse()).filter((e) => e.art === "fenster_offen").map((e) => e.fenster.split("-")[0]);

before(async () => {
  p = await starteFenster();
  seite = p.seite;
});

test("an invitation that is answered by clicking twice has one answer", async () => {
  await zeile("Kostenrunde Verladebrücke").first().click();
  const einladung = seite.getByRole("region", { name: "Einladung" });
  const antworten = async () => (await p.steuere("sent")).filter((m) => /Kostenrunde/.test(m.subject));
  await einladung.getByRole("button", { name: "Zusagen" }).dblclick(HAELFTEN);
  await einladung.getByText("zugesagt").first().waitFor();
  // Changing one's mind is another intention; by then a second answer would be here, too.
  await einladung.getByRole("button", { name: "Vorbehalt" }).click();
  await bis(async () => (await antworten()).length > 1);
  assert.equal((await antworten()).length, 2);
});

test("what closes under the mouse takes the rest of the click along, and the keys go on", async () => {
  await ansicht("Kalender");
  await seite.locator("[data-termin]").first().waitFor();
  await knopf("Woche").click(); // late on a Friday a new appointment begins on Saturday
  const formular = seite.getByRole("dialog", { name: "Neuer Termin" });
  for (const titel of ["Baubesprechung", "Rohbauabnahme"]) {
    await seite.keyboard.press("Control+n");
    await formular.getByLabel("Titel").waitFor();
    await seite.keyboard.type(titel);
    await knopf("Speichern").dblclick(HAELFTEN);
    await formular.waitFor({ state: "detached" });
    await bis(() => fokus(`(e) => e.ariaLabel?.startsWith("${titel}")`), `${titel} has the focus`);
    assert.equal(await formular.count(), 0);
    await seite.keyboard.press("Tab");
  }
  await bis(async () => (await termine()).filter((t) => /^(Baub|Rohbau)/.test(t.titel)).length === 2);
});

test("the question that a click beside a form brings has the keys", async () => {
  await ansicht("Kalender");
  await seite.keyboard.press("Control+n");
  await seite.getByRole("dialog", { name: "Neuer Termin" }).getByLabel("Titel").waitFor();
  await seite.keyboard.type("Fliesenleger");
  await seite.mouse.click({ x: 60, y: 400 });
  await seite.getByRole("dialog", { name: "Termin speichern?" }).waitFor();
  await bis(() => knopf("Speichern").nth(1).hatFokus());
  await seite.keyboard.press("Return");
  await bis(() => fokus(`(e) => e.ariaLabel?.startsWith("Fliesenleger")`));
});

test("a new series has the focus, and keeps it when it gets another end", async () => {
  await ansicht("Kalender");
  await seite.keyboard.press("Control+n");
  await seite.getByRole("dialog", { name: "Neuer Termin" }).getByLabel("Titel").waitFor();
  await seite.keyboard.type("Gerüstprüfung");
  await seite.getByLabel("Titel", { exact: true }).hatWert("Gerüstprüfung");
  const takt = seite.getByLabel("Wiederholung", { exact: true });
  await bis(() => takt.evaluate((e) => (e.focus(), e === document.activeElement)));
  await seite.keyboard.press("ArrowDown");
  await takt.hatWert("DAILY");
  await seite.keyboard.press("ctrl+Return");
  // Until its dates have come from the server, they can't be changed.
  const frage = seite.getByRole("dialog", { name: "„Gerüstprüfung“ bearbeiten?" });
  await bis(async () => (await seite.keyboard.press("F2"), frage.count()));
  await knopf("Ganze Serie bearbeiten").click();
  const ende = seite.getByLabel("Ende der Wiederholung");
  await bis(() => ende.evaluate((e) => (e.focus(), e === document.activeElement)));
  await seite.keyboard.press("ArrowDown");
  await ende.hatWert("anzahl");
  await seite.keyboard.press("ctrl+Return");
  await ende.waitFor({ state: "detached" });
  const bleibt = () => fokus(`(e) => e.ariaLabel?.startsWith("Gerüstprüfung")`);
  await bis(bleibt);
  await bis(async () => (await termine()).filter((t) => t.titel === "Gerüstprüfung").length < 20);
  assert.ok(await bleibt());
});

test("who types where nothing takes it files no message by correcting that", async () => {
  await ansicht("E-Mail");
  await zeile("Sommerfest").first().click();
  await seite.keyboard.type("Rechnumg\b\bng");
  await seite.keyboard.press("ArrowDown", "ArrowUp");
  await gewaehlt("Sommerfest");
});

test("the keys go to the view on the screen", async () => {
  await ansicht("E-Mail");
  for (const taste of ["ctrl+2", "ctrl+3", "ctrl+4", "ctrl+2", "ctrl+4"]) {
    await seite.keyboard.press("ctrl+1");
    await zeile("Sommerfest").first().click();
    await gewaehlt("Sommerfest");
    await seite.keyboard.press(taste);
    await bis(() => fokus(`(e) => !e.closest("[data-gruppe=mail]")`), `after ${taste}`);
    assert.ok(await fokus(`(e) => !e.closest("[aria-hidden=true]")`));
  }
  await ansicht("E-Mail");
});

test("a click is one however much the hand trembles, and text is marked by each pixel", async () => {
  await ansicht("E-Mail");
  const ziehe = (stelle, weit) =>
    seite.mouse.move(stelle, "mousedown", 1, "mousemove_relative", weit, 0, "sleep", 0.1, "mouseup", 1);
  for (const betreff of ["Technik & Praxis", "Sommerfest"]) {
    await ziehe(await zeile(betreff).first().stelle(), 4);
    await gewaehlt(betreff);
  }
  // It may even slide, on what could be dragged as well.
  const fach = (name) => seite.getByRole("treeitem", { name }).first();
  for (const name of ["Entwürfe", "Posteingang"]) {
    await ziehe(await fach(name).stelle(), 20);
    await bis(() => fach(name).evaluate((e) => e.ariaSelected === "true"), `${name} is open`);
  }
  await ziehe(await zeile("Verlängerung des Wartungsvertrags").first().stelle(), 20);
  await ziehe(await seite.locator(".qd-anhang").stelle(), 20);
  await seite.getByRole("dialog", { name: /Wartungsvertrag/ }).waitFor();
  await seite.keyboard.press("Escape");
  await zeile("Sommerfest").first().click();
  const ueberschrift = seite.locator(".qd-lesen h1", { hasText: "Sommerfest" });
  const anfang = await ueberschrift.evaluate((e) => {
    const text = document.createRange();
    text.selectNodeContents(e);
    const { x, y, height } = text.getBoundingClientRect();
    return { x: x + 2, y: y + height / 2 };
  });
  await seite.mouse.move(anfang); // the pointer becomes one for text
  await new Promise((weiter) => setTimeout(weiter, 700));
  await ziehe(anfang, 5);
  await bis(async () => (await seite.frage(() => getSelection().toString())) === "S");
});

test("a double click on a button above a message is for that message only", async () => {
  const taten = seite.getByRole("toolbar", { name: "Nachricht" });
  await zeile("Sommerfest").first().click();
  await gewaehlt("Sommerfest");
  await taten.getByRole("button", { name: "Merker setzen" }).dblclick(HAELFTEN);
  await taten.getByRole("button", { name: "Merker entfernen" }).waitFor();
  await taten.getByRole("button", { name: "Löschen" }).dblclick(HAELFTEN);
  await seite.getByText("Nachricht gelöscht").waitFor();
  await seite.keyboard.press("ctrl+z");
  await zeile("Sommerfest").waitFor();
  // Whoever goes on clicking means the next ones, and takes them back one by one. None of them is just coming back.
  await zeile("Technik & Praxis").click();
  await gewaehlt("Technik & Praxis");
  const anzahl = () =>
    seite.locator(".qd-mail-liste .qd-liste").evaluate((e) => +e.querySelector("[role=option]").ariaSetSize);
  const vorher = await anzahl();
  const bin = await taten.getByRole("button", { name: "Löschen" }).stelle();
  const weiter = ["sleep", 0.15, "click", 1];
  await seite.mouse.move(bin, "sleep", 0.6, "click", 1, ...weiter, ...weiter, ...weiter);
  await bis(async () => (await anzahl()) === vorher - 3);
  await seite.getByRole("button", { name: "Rückgängig" }).click();
  await bis(async () => (await anzahl()) === vorher - 2);
  await seite.keyboard.press("ctrl+z");
  await bis(async () => (await anzahl()) === vorher - 1);
  await seite.keyboard.press("ctrl+z");
  await zeile("Technik & Praxis").waitFor();
});

test("a menu that closes opens nothing in the list behind it", async () => {
  await ansicht("Kontakte");
  const liste = seite.getByRole("listbox", { name: "Kontakte" });
  await p.ereignisse();
  await liste.getByRole("option").nth(1).click({ button: "right" });
  await seite.getByRole("menuitem", { name: "Das bin ich" }).dblclick(HAELFTEN);
  await seite.getByRole("menu").waitFor({ state: "detached" });
  await seite.locator(".qd-kontakt-marke", { hasText: "Ich" }).waitFor();
  assert.deepEqual(await offene(), []);
});

test("a message that was just rescued isn't deleted by the next keys", async () => {
  await ansicht("E-Mail");
  const [erste, zweite] = ["Technik & Praxis", "Sommerfest"];
  for (const betreff of [erste, zweite]) await zeile(betreff).waitFor();
  await zeile(erste).click();
  await gewaehlt(erste);
  const danach = await zeile(erste).evaluate((e) => {
    const alle = [...e.parentElement.querySelectorAll("[role=option]")];
    const reihe = alle.toSorted((a, b) => a.ariaPosInSet - b.ariaPosInSet);
    return reihe[reihe.indexOf(e) + 1].querySelector("[class*=betreff]")?.textContent;
  });
  assert.ok(danach);
  await p.gelaehmt(async () => {
    await seite.keyboard.press("Delete", "ctrl+z", "ArrowDown", "Delete");
  });
  await zeile(danach).waitFor({ state: "detached" });
  await zeile(erste).waitFor();
  await bis(async () => !(await p.rufe("postausgang")).length);
  await zeile(erste).waitFor();
});

test("Strg+Z takes back what the notice offers to take back", async () => {
  await ansicht("Kalender");
  const termin = seite.locator("[data-termin]", { hasText: "Baubesprechung" });
  const beginn = async () => (await termine()).find((t) => t.titel === "Baubesprechung").beginnMs;
  const vorher = await beginn();
  await bis(() => termin.evaluate((e) => (e.focus(), e === document.activeElement)));
  await seite.keyboard.press("Alt+ArrowDown", "Alt+ArrowDown", "Alt+ArrowDown");
  await seite.getByText("„Baubesprechung“ ist verschoben").waitFor();
  await bis(async () => (await beginn()) === vorher + 3 * 900_000);
  await seite.keyboard.press("ctrl+z");
  await bis(async () => (await beginn()) === vorher + 2 * 900_000);
  await seite.keyboard.press("ctrl+z", "ctrl+z");
  await bis(async () => (await beginn()) === vorher);

  await ansicht("Aufgaben");
  const offen = async () => (await p.rufe("aufgaben", { nurOffene: true })).length;
  const alle = await offen();
  await seite
    .getByRole("listbox", { name: "Aufgaben" })
    .getByRole("option")
    .first()
    .locator(".qd-haken")
    .click();
  await bis(async () => (await offen()) === alle - 1);
  await seite.keyboard.press("ctrl+z");
  await bis(async () => (await offen()) === alle);
});

test("after a click on a folder the arrow keys show where they go", async () => {
  await ansicht("E-Mail");
  await seite.getByRole("treeitem", { name: "Reisen" }).click();
  await seite.keyboard.press("ArrowUp");
  await bis(() => fokus(`(e) => e.matches("[role=treeitem]:not(.qd-an):focus-visible")`));
  const name = await fokus(`(e) => e.querySelector(".qd-ordner-name").textContent`);
  await seite.keyboard.press("Enter");
  await seite.locator(".qd-listenkopf h1", { hasText: name }).waitFor();
});

test("Home leads to the first mail, below its heading", async () => {
  await ansicht("E-Mail");
  await seite.getByRole("treeitem", { name: "Posteingang" }).first().click();
  const liste = seite.getByRole("listbox", { name: "Nachrichten in Posteingang" });
  await liste.locator("[role=option]").first().click();
  const erste = () => liste.evaluate((e) => e.querySelector(".qd-an")?.ariaPosInSet === "1" && !e.scrollTop);
  for (const taste of ["Home", "PageUp"]) {
    await seite.keyboard.press("End");
    await bis(async () => !(await erste()));
    await seite.keyboard.press(...Array(5).fill(taste));
    await bis(erste, `${taste} leads there`);
  }
});

test("the menu key opens what a right click opens", async () => {
  await ansicht("Kalender");
  const auf = async (ort, eintrag) => {
    await bis(() => ort.evaluate((e) => (e.focus(), e === document.activeElement)));
    await seite.keyboard.press("ContextMenu");
    await seite.getByRole("menuitem", { name: eintrag }).first().waitFor();
    await seite.keyboard.press("Escape");
    await seite.getByRole("menu").waitFor({ state: "detached" });
    await bis(() => ort.hatFokus());
  };
  await auf(seite.locator("[data-termin]", { hasText: "Baubesprechung" }), "Bearbeiten");
  await ansicht("E-Mail");
  await auf(seite.getByRole("treeitem", { name: "Posteingang" }).first(), "Neuer Ordner …");
});

test("a double click right after a click elsewhere opens what it hits", async () => {
  await seite.keyboard.press("Control+1");
  const ordner = (name) => seite.getByRole("treeitem", { name }).first();
  const zeilen = seite.getByRole("listbox", { name: "Nachrichten in Posteingang" }).locator("[role=option]");
  for (let i = 1; i < 5; i++) {
    await ordner("Gesendet").click();
    await seite.getByRole("listbox", { name: "Nachrichten in Gesendet" }).waitFor();
    await p.neuesFenster(async () => {
      await ordner("Posteingang").click();
      await zeilen.nth(i).dblclick(); // the window's engine may count two single ones
    });
  }
});

test("with the keys alone each answer goes to its sender, and each word into its letter", async () => {
  await ansicht("E-Mail");
  const { address: to } = p.gegenstellen;
  const leute = ["eins", "zwei", "drei", "vier"];
  for (const name of leute.toReversed())
    await p.steuere("deliver", {
      to,
      from: `${name}@x.example`,
      name,
      subject: `Frage ${name}`,
      text: "Wann?",
    });
  await p.rufe("sync_now");
  const tippe = (...tasten) => ausfuehren("xdotool", tasten.map(String));
  /** Sends what is written in front, and goes on at once with `gleich`, and behind that window when it has closed. */
  const sende = async (dahinter, gleich, ...weiter) => {
    const { vorn } = await dahinter.lage();
    await p.ereignisse();
    // Nobody here gives the keyboard to the next window: its last key has to come before this one closes.
    await p.gelaehmt(() => tippe("key", "ctrl+Return", ...gleich));
    await bis(async () => (await p.ereignisse()).some((e) => e.art === "fenster_zu"));
    await tippe(...vorn, ...weiter);
  };
  await zeile("Frage eins").click();
  await gewaehlt("Frage eins");
  for (const name of leute) {
    await tippe("key", "ctrl+r", "type", "--args", 1, "--delay", 60, `Ja ${name}`);
    if (name === "drei") break;
    await sende(seite, ["Down"]);
  }
  // Who is quick has written the next one before the window has closed.
  await sende(seite, ["Down", "ctrl+r", ..."Ja", "space", ..."vier"], "key", "ctrl+Return");
  const antworten = await bis(async () => {
    const da = (await p.steuere("sent")).filter((m) => /Frage/.test(m.subject));
    return da.length === leute.length && da;
  });
  for (const m of antworten) assert.match(m.mime, new RegExp(`Ja ${m.recipients[0].split("@")[0]}`));

  // Pressed twice, the key that sends is for one letter, and whoever writes on in the next loses no word.
  const briefe = [];
  for (const betreff of ["Hinten", "Vorn"]) {
    const brief = await p.neuesFenster(() =>
      seite.keyboard.pressAndType("Control+n", `eva@fremd.example\t${betreff}\tHallo`),
    );
    const text = brief.getByRole("textbox", { name: "Text der Nachricht" });
    await bis(async () => (await text.innerText()).startsWith("Hallo"));
    briefe.push(text);
  }
  const satz = ["type", "--args", 1, "--delay", 60, " Eva, bis morgen"];
  await sende(briefe[0].seite, ["ctrl+Return"], "key", "ctrl+Return", ...satz);
  await bis(async () => (await briefe[0].innerText()).startsWith("Hallo Eva, bis morgen"));
  assert.ok(!(await p.steuere("sent")).some((m) => m.subject === "Hinten"));
  await briefe[0].seite.keyboard.press("Control+Enter");
  await bis(async () => (await p.steuere("sent")).some((m) => m.subject === "Hinten"));
});

test("the window that a double click opens stands in front of the one that was clicked", async () => {
  await ansicht("E-Mail");
  await zeile("Sommerfest").first().click();
  await new Promise((weiter) => setTimeout(weiter, 700));
  const antwort = await p.neuesFenster(() => knopf("Antworten").dblclick({ pause: 300 }));
  const text = antwort.getByRole("textbox", { name: "Text der Nachricht" });
  await bis(() => text.hatFokus());
  await ausfuehren("xdotool", ["type", "Hallo"]);
  await bis(async () => (await text.innerText()).startsWith("Hallo"));
  assert.deepEqual(await offene(), []);
});

test("the answer after one that was begun by a click goes to the next sender", async () => {
  await ansicht("E-Mail");
  const absender = ["erste@fremd.example", "zweite@fremd.example"];
  for (const from of absender.toReversed())
    await p.steuere("deliver", {
      to: p.gegenstellen.address,
      from,
      subject: `Frage von ${from}`,
      text: "Wann?",
    });
  await p.rufe("sync_now");
  await zeile("Frage von erste").click();
  const antworte = async (beginne) => {
    const brief = await p.neuesFenster(beginne);
    await brief.getByRole("textbox", { name: "Text der Nachricht" }).waitFor();
    await brief.keyboard.type("Morgen");
    await brief.keyboard.press("Control+Enter");
  };
  await antworte(() => knopf("Antworten").click());
  await bis(async () =>
    (await p.steuere("sent")).some((m) => m.subject === "AW: Frage von erste@fremd.example"),
  );
  await seite.keyboard.press("ArrowDown");
  await gewaehlt("Frage von zweite");
  await antworte(() => seite.keyboard.press("Control+r"));
  const antworten = async () => (await p.steuere("sent")).filter((m) => m.subject.includes("Frage von"));
  await bis(async () => (await antworten()).length === 2);
  assert.deepEqual(
    (await antworten()).map((m) => m.recipients[0]),
    absender,
  );
});

test("a double click takes out one of several", async () => {
  await ansicht("Kalender");
  await seite.keyboard.press("Control+n");
  const formular = seite.getByRole("dialog", { name: "Neuer Termin" });
  await formular.getByLabel("Teilnehmer").click();
  await seite.keyboard.type("aaa1@x.de,bbb2@x.de,ccc3@x.de,");
  const kreuz = (name) => formular.getByRole("button", { name: `${name}@x.de entfernen` });
  await kreuz("ccc3").waitFor();
  await kreuz("aaa1").dblclick(HAELFTEN);
  await bis(async () => (await kreuz("aaa1").count()) === 0);
  await kreuz("ccc3").click();
  await bis(async () => (await kreuz("ccc3").count()) === 0);
  await kreuz("bbb2").waitFor();
  await seite.keyboard.press("Escape");
  await knopf("Verwerfen").click();
});
