// Appointments and tasks by hand: dragged along an edge, and left with something half typed.
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { before } from "node:test";
import { promisify } from "node:util";
import { bis, starteFenster, test } from "./fenster.mjs";

let p, seite;
const knopf = (name) => seite.getByRole("button", { name, exact: true });
const ansicht = (name) => seite.ansicht(name);

before(async () => {
  // What would end the program only sometimes ends it each time.
  p = await starteFenster({ umgebung: { G_DEBUG: "fatal-criticals" } });
  seite = p.seite;
});

test("an appointment at the edge of the hours goes sideways without another time", async () => {
  const montag = new Date();
  montag.setDate(montag.getDate() - ((montag.getDay() + 6) % 7) + 7);
  montag.setHours(9, 0, 0, 0);
  const beginnMs = montag.getTime();
  const konto = p.gegenstellen.address;
  const neu = { titel: "Randgespräch", beginnMs, endeMs: beginnMs + 1_800_000, ganztaegig: false, konto };
  await p.rufe("termin_speichern", neu);
  // Whole days of the shared mailbox would push the hours down, perhaps under the mouse.
  const dort = {
    konto: konto.replace(/^[^@]+/, "vertrieb"),
    vonMs: beginnMs,
    bisMs: beginnMs + 4 * 86_400_000,
  };
  await bis(
    async () => (await p.rufe("termine", dort).catch(() => [])).length,
    "the shared calendar is there",
  );
  await ansicht("Kalender");
  await seite.locator("[data-termin]").first().waitFor();
  const block = seite.locator("[data-termin]", { hasText: "Randgespräch" });
  if (new Date().getDay() % 6) await seite.keyboard.press("PageDown"); // on a weekend it is that week already
  await block.waitFor();
  const liegt = (wann) => bis(() => block.evaluate((e, w) => e.ariaLabel.includes(w), wann), wann);

  for (const [rand, tage, wann] of [
    ["top", 2, "Mittwoch"],
    ["bottom", -1, "Dienstag"],
  ]) {
    const breite = await block.evaluate((e, rand) => {
      const kasten = e.closest(".qd-woche-rollt");
      const abstand = e.getBoundingClientRect()[rand] - kasten.getBoundingClientRect()[rand];
      kasten.scrollTop += abstand + (rand === "top" ? -3 : 3);
      return e.closest(".qd-woche-spalte").offsetWidth;
    }, rand);
    const von = await block.stelle();
    const beginn = Date.now();
    await seite.mouse.drag(von, { x: von.x + tage * breite, y: von.y }, () => Date.now() - beginn > 1500);
    await liegt(wann);
    await liegt("9:00 bis 09:30");
    await seite.getByText(new RegExp(`ist verschoben auf ${wann}, .* 09:00 bis 09:30`)).waitFor();
  }
});

test("a drag that is called off leaves nothing behind", async () => {
  const block = seite.locator("[data-termin]", { hasText: "Randgespräch" });
  const wann = await block.evaluate((e) => (e.scrollIntoView({ block: "center" }), e.ariaLabel));
  for (const brichAb of [
    () => seite.keyboard.press("Escape"),
    // Another button hides that the first one is let go.
    () => seite.mouse.move({ x: 700, y: 400 }, "click", 3),
  ]) {
    await seite.mouse.move(await block.stelle(), "mousedown", 1);
    await seite.mouse.move({ x: 700, y: 400 });
    await seite.locator(".qd-zieht").waitFor({ state: "attached" });
    await brichAb();
    await seite.mouse.move({ x: 700, y: 410 }, "mouseup", 1);
    await seite.mouse.move({ x: 700, y: 420 });
    await seite.locator(".qd-zieht").waitFor({ state: "detached" });
    assert.equal(await seite.locator("dialog, [role=menu]").count(), 0);
    assert.equal(await block.evaluate((e) => e.ariaLabel), wann);
  }
});

test("an appointment's card gives way to that of another, and a click on anything else only closes it", async () => {
  const tag = 86_400_000;
  const nahe = await p.rufe("termine", { vonMs: Date.now() - 10 * tag, bisMs: Date.now() + 20 * tag });
  const { konto, endeMs } = nahe.find((t) => t.titel === "Randgespräch");
  const zeit = { beginnMs: endeMs + 3_600_000, endeMs: endeMs + 5_400_000, ganztaegig: false };
  await p.rufe("termin_speichern", { titel: "Nachlese", konto, ...zeit });
  const termin = (titel) => seite.locator("[data-termin]", { hasText: titel });
  const karte = (titel) => seite.getByRole("dialog", { name: titel });
  const dort = await termin("Nachlese").stelle();
  const mail = await seite.getByRole("button", { name: "E-Mail" }).first().stelle();
  await termin("Randgespräch").click();
  await karte("Randgespräch").waitFor();
  await seite.mouse.click(dort);
  await karte("Nachlese").waitFor();
  await bis(() => knopf("Bearbeiten").hatFokus());
  await seite.mouse.click(mail);
  await karte("Nachlese").waitFor({ state: "detached" });
  await seite.locator("[aria-current=page]", { hasText: "Kalender" }).waitFor();
});

test("a tooltip that goes while the mouse button is held on it takes nothing with it", async () => {
  // The page's own mouse raises its window, and nothing lies over it any more.
  const x = async (...worte) => (await promisify(execFile)("xdotool", worte)).stdout;
  const fenster = async () => (await x("search", "--onlyvisible", ".")).split("\n").length;
  const stelle = await seite.locator("[data-termin]", { hasText: "Randgespräch" }).stelle();
  await seite.mouse.move({ x: stelle.x, y: 40 });
  await new Promise((weiter) => setTimeout(weiter, 1000)); // the one of what the mouse was on before goes first
  const vorher = await fenster();
  await seite.mouse.move(stelle);
  await bis(async () => (await fenster()) > vorher, "the tooltip stands there");
  await x("mousemove_relative", "0", "40", "mousedown", "1");
  await bis(async () => (await fenster()) === vorher, "the tooltip is gone");
  await new Promise((weiter) => setTimeout(weiter, 1000)); // GTK frees it half a second later
  await x("mouseup", "1");
  const geoeffnet = seite.locator("dialog"); // a new appointment, or what else begins there
  await geoeffnet.waitFor();
  await seite.keyboard.press("Escape");
  await geoeffnet.waitFor({ state: "detached" });
});

test("a due date that can't be read keeps its task open", async () => {
  await ansicht("Aufgaben");
  const aufgaben = seite.locator(".qd-aufgabe");
  await aufgaben.nth(0).click();
  const titel = await seite.getByLabel("Titel", { exact: true }).inputValue();
  const frist = seite.getByLabel("Frist", { exact: true });
  await frist.click();
  await seite.keyboard.type("irgendwann");
  await frist.hatWert("irgendwann");
  await frist.evaluate((e) => e.addEventListener("blur", () => (e.dataset.verlassen = "ja"), { once: true }));
  await aufgaben.nth(1).click();
  await bis(() => frist.evaluate((e) => e.dataset.verlassen && e === document.activeElement));
  assert.equal(await seite.getByLabel("Titel", { exact: true }).inputValue(), titel);
  assert.equal(await frist.inputValue(), "irgendwann");
  await seite.keyboard.press("Escape");
  await aufgaben.nth(1).click();
  await bis(async () => (await seite.getByLabel("Titel", { exact: true }).inputValue()) !== titel);
});

test("„Fertig“ takes the category that was typed last", async () => {
  await ansicht("E-Mail");
  await seite.locator(".qd-zeile:not(.qd-ueberschrift)").first().click({ button: "right" });
  await seite.getByRole("menuitem", { name: /^Kategorien/ }).click();
  await seite.getByLabel("Neue Kategorie").click();
  await seite.keyboard.type("Werft");
  await knopf("Fertig").click();
  await seite.locator(".qd-kategorie", { hasText: "Werft" }).first().waitFor();
});

test("Alt and an arrow move an appointment on with each press, also to another day", async () => {
  await ansicht("Kalender");
  const block = seite.locator("[data-termin]", { hasText: "Randgespräch" });
  await block.evaluate((e) => e.focus());
  for (const [taste, wann] of [
    ["Alt+Right", "Mittwoch"],
    ["Alt+Right", "Donnerstag"],
    ["Alt+Down", "09:15 bis 09:45"],
    ["Alt+Left", "Mittwoch"],
  ]) {
    await seite.keyboard.press(taste);
    await bis(() => block.evaluate((e, wann) => e.ariaLabel.includes(wann), wann), `${taste}: ${wann}`);
  }
});
