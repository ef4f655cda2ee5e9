// A click hits what the person saw, whatever has come there since by itself.
import assert from "node:assert/strict";
import { after, before, test } from "node:test";
import { BEMERKT, bis, druecktUm, starteProgramm } from "./programm.mjs";

let p, seite;

before(async () => {
  p = await starteProgramm({ nachrichten: 20, kontakte: 10 });
  await p.verbinde();
  seite = await p.oeffnePosteingang();
});
after(async () => {
  assert.deepEqual(p.klagen, []);
  await p.beende();
});

/** When somebody presses now who has seen what is there. */
async function jetzt() {
  await new Promise((weiter) => setTimeout(weiter, BEMERKT));
  return seite.evaluate(() => performance.now());
}

const STOERT = {
  "a notice": async () => {
    await p.steuere("faults", { kind: "fail", status: 503, times: 1_000_000 });
    await p.rufe("sync_now").catch(() => undefined);
    await seite.getByRole("button", { name: "Abgleichen" }).dispatchEvent("click");
    await seite.locator(".qd-hinweise > *", { hasText: "gestört" }).waitFor();
  },
  "the end of the notice": async () => {
    await p.steuere("faults", undefined, "DELETE");
    await seite.getByRole("button", { name: "Abgleichen" }).dispatchEvent("click");
    await seite.locator(".qd-hinweise > *").waitFor({ state: "detached" });
  },
  "new mail": async (subject = "Ganz neu") => {
    const { address: to } = p.gegenstellen;
    await p.steuere("deliver", { to, from: "a@fremd.example", name: "A", subject, text: "x" });
    await p.rufe("sync_now");
    await seite.locator(".qd-zeile", { hasText: subject }).waitFor();
  },
};

for (const [was, geschieht] of Object.entries(STOERT))
  test(`${was} doesn't take the click that was meant for a message`, async () => {
    const kommt = was === "new mail";
    const zeile = await seite
      .locator(".qd-zeile[role=option]")
      .nth(kommt ? 5 : 3)
      .boundingBox();
    const stelle = { x: zeile.x + 200, y: zeile.y + 8 };
    const dort = () =>
      seite.evaluate(
        ({ x, y }) => document.elementFromPoint(x, y).closest("[role=option]").innerText,
        stelle,
      );
    const betreff = (zeile) => zeile.split("\n").find((teil) => teil.length > 12);
    const gewaehlt = () => seite.locator(".qd-zeile.qd-an").innerText();
    await seite.mouse.move(stelle.x, stelle.y);
    const gesehen = betreff(await dort());
    const vorher = await jetzt();
    await geschieht();
    if (kommt) await bis(async () => betreff(await dort()) !== gesehen);
    else assert.equal(betreff(await dort()), gesehen);
    await druecktUm(seite, vorher);
    await seite.mouse.down();
    await seite.mouse.up();
    await bis(async () => (await gewaehlt()).includes(gesehen));

    // Later the person sees what is there.
    await druecktUm(seite, 1e12);
    const neue = betreff(await dort());
    await seite.mouse.down();
    await seite.mouse.up();
    await bis(async () => (await gewaehlt()).includes(neue));
    await druecktUm(seite, null);
  });

test("the narrow folders open for who rests on them, and close for who has chosen one", async () => {
  await seite.setViewportSize({ width: 1100, height: 700 });
  await seite.locator(".qd-zu").first().waitFor();
  const spalte = await seite.locator("[data-gruppe=mail] .qd-seite").boundingBox();
  const offen = seite.locator("[data-gruppe=mail] .qd-offen");
  const ordner = seite.locator(".qd-mail-liste h1");
  const zeile = await seite.locator(".qd-zeile[role=option]").nth(2).boundingBox();
  const mitte = zeile.y + zeile.height / 2;

  // A slow hand needs twice as long as one that rests there.
  const geoeffnet = await seite.evaluate(
    async ({ x, y, width }) => {
      for (let weg = 1; weg < width; weg += 8) {
        const wo = { bubbles: true, clientX: x + weg, clientY: y };
        const e = document.elementFromPoint(x + weg, y);
        if (weg === 1) e.dispatchEvent(new PointerEvent("pointerover", wo));
        e.dispatchEvent(new PointerEvent("pointermove", wo));
        await new Promise((weiter) => setTimeout(weiter, 90));
      }
      return document.querySelector("[data-gruppe=mail] .qd-offen") !== null;
    },
    { ...spalte, y: mitte },
  );
  assert.equal(geoeffnet, false);

  // Whoever has chosen a folder is done there, also when the mouse stays.
  await seite.mouse.move(spalte.x + 20, mitte, { steps: 20 });
  await offen.waitFor();
  await seite.getByRole("treeitem", { name: "Gesendet" }).first().locator("> i").click();
  await ordner.getByText("Gesendet").waitFor();
  await offen.waitFor({ state: "detached" });
  await seite.mouse.move(spalte.x + 30, mitte);
  await new Promise((weiter) => setTimeout(weiter, 600));
  assert.equal(await offen.count(), 0);
});

test("a click where the mouse rests opens the folder that was there, and not its arrow", async () => {
  const zeile = seite.locator("[data-gruppe=mail] [role=treeitem][aria-expanded]").first();
  const name = await zeile.locator(".qd-ordner-name").innerText();
  const klappe = await zeile.getAttribute("aria-expanded");
  await seite.mouse.move(600, 300);
  await seite.locator("[data-gruppe=mail] .qd-offen").waitFor({ state: "detached" });
  const symbol = await zeile.locator("> i").boundingBox();
  await seite.mouse.move(symbol.x + symbol.width / 2, symbol.y + symbol.height / 2);
  await seite.locator("[data-gruppe=mail] .qd-offen").waitFor();
  await new Promise((weiter) => setTimeout(weiter, 300)); // it unfolds slowly
  await seite.mouse.down();
  await seite.mouse.up();
  await seite.locator(".qd-mail-liste h1", { hasText: name }).waitFor();
  assert.equal(await zeile.getAttribute("aria-expanded"), klappe);
});

test("a menu and a double click are for the message that the person saw", async () => {
  await seite.setViewportSize({ width: 1440, height: 900 });
  await seite
    .getByRole("treeitem", { name: /^Posteingang/ })
    .first()
    .click();
  const zeile = seite.locator(".qd-zeile[role=option]").nth(4);
  const betreff = (await zeile.locator("[class*=betreff]").innerText()).trim();
  const { x, y } = await zeile.boundingBox();
  await seite.mouse.move(x + 200, y + 8);
  const vorher = await jetzt();
  await STOERT["new mail"]("Noch neuer");
  await bis(async () => !(await zeile.innerText()).includes(betreff));
  await druecktUm(seite, vorher);
  await seite.mouse.click(x + 200, y + 8, { button: "right" });
  await seite.locator(".qd-gemeint", { hasText: betreff }).waitFor();
  await seite.keyboard.press("Escape");
  const fenster = await p.neuesFenster(() => seite.mouse.dblclick(x + 200, y + 8));
  await fenster.getByRole("heading", { name: betreff }).waitFor();
  await druecktUm(seite, null);

  // What is done to it here is seen there.
  await seite.getByRole("button", { name: /^Merker setzen/ }).click();
  await fenster.getByRole("button", { name: /^Merker entfernen/ }).waitFor();
  await fenster.close();
});

test("who ticks off one task after the other hits each where it was seen", async () => {
  await seite
    .getByRole("navigation", { name: "Ansichten" })
    .getByRole("button", { name: "Aufgaben" })
    .click();
  const liste = seite.getByRole("listbox", { name: "Aufgaben" });
  const zeilen = liste.getByRole("option");
  await zeilen.nth(3).waitFor();
  const erledigte = async () =>
    (await p.rufe("aufgaben", { nurOffene: false })).filter((a) => a.erledigt).map((a) => a.titel);
  const vorher = await erledigte();
  const [titel, stellen] = [[], []];
  for (const i of [0, 1, 2]) {
    titel.push(await zeilen.nth(i).locator(".qd-aufgabe-titel").innerText());
    stellen.push(await zeilen.nth(i).locator(".qd-haken").boundingBox());
  }
  for (const { x, y } of stellen) await seite.mouse.click(x + 8, y + 8);
  await bis(async () => (await erledigte()).includes(titel[2]));
  assert.deepEqual(vorher.concat(titel).toSorted(), (await erledigte()).toSorted());
  assert.equal(await zeilen.first().locator(".qd-aufgabe-titel").innerText(), titel[0]);
  // They make room once the mouse has gone.
  await seite.mouse.move(5, 5);
  await bis(async () => (await zeilen.first().locator(".qd-aufgabe-titel").innerText()) !== titel[0]);
});

test("who ticks off with the keys goes on to the next that they saw, and the list stays there", async () => {
  const erledigte = async () =>
    (await p.rufe("aufgaben", { nurOffene: false })).filter((a) => a.erledigt && /^Posten/.test(a.titel));
  for (let i = 10; i < 40; i++)
    await p.rufe("aufgabe_merken", { titel: `Posten ${i}`, erledigt: false, formular: `posten ${i}` });
  const liste = seite.getByRole("listbox", { name: "Aufgaben" });
  const posten = (i) => liste.getByRole("option", { name: `Posten ${i}` });
  // Only the rows around those that are seen are there, and who scrolls on and on sees no new ones.
  await bis(() => liste.evaluate((e) => e.scrollHeight > 2000), "the list is long");
  await bis(async () => {
    if (await posten(20).count()) return true;
    await liste.evaluate((e) => (e.scrollTop = (e.scrollTop + 300) % e.scrollHeight));
    await new Promise((weiter) => setTimeout(weiter, 300));
    return false;
  });
  // It is the first one that can be seen.
  const oben = (await liste.boundingBox()).y;
  const { y } = await posten(20).boundingBox();
  await liste.evaluate((e, weit) => (e.scrollTop += weit), y - oben);
  await posten(20).click();
  for (const taste of ["Space", "ArrowDown", "Space", "ArrowDown", "Space"])
    await seite.keyboard.press(taste);
  await bis(async () => (await erledigte()).length === 3);
  assert.deepEqual((await erledigte()).map((a) => a.titel).toSorted(), [
    "Posten 20",
    "Posten 21",
    "Posten 22",
  ]);
  assert.ok(Math.abs((await posten(22).boundingBox()).y - oben) < 80);
});
